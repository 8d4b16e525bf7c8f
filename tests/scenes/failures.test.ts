import { expect } from 'vitest'
import { HOUR, MINUTE } from '../../shared/base/time'
import { marketAreas as markets } from '../../shared/market/marketplace'
import type { Failure } from '../../stand-ins/server'
import { scene } from './scene'

const refused = {
  status: 400,
  body: { resultType: 'FAIL', error: { reason: '저장할 수 없습니다.' }, message: '저장할 수 없습니다.' },
}

scene(
  'a marketplace that refuses every save ends the sale only of what stays too cheap',
  async ({ shop, supplier, fails, pass }) => {
    const shops = (['smartstore', 'toss'] as const).map((market) => {
      const { product, look } = shop(market)
      const [dearer, cheaper] = [product(), product()]
      return { market, dearer, cheaper, look }
    })
    const change = () => {
      for (const { dearer, cheaper } of shops) {
        supplier.changesPrice(dearer, 2)
        supplier.changesPrice(cheaper, 0.8)
      }
    }
    for (const { market } of shops) fails(market, 'saving', refused, HOUR / 2)
    change()
    await pass(2 * HOUR)
    for (const { market, dearer, look } of shops) {
      expect(look(dearer)?.state, market).toBe('on sale')
      expect(look(dearer)?.price, market).toBeGreaterThan(dearer.price)
    }
    for (const { market } of shops) fails(market, 'saving', refused)
    change()
    await pass(2 * HOUR)
    for (const { market, dearer, cheaper, look } of shops) {
      expect(look(dearer)?.state, market).not.toBe('on sale')
      expect(look(cheaper)?.state, market).toBe('on sale')
    }
  },
)

scene(
  'one order over which a marketplace breaks down holds up no others',
  async ({ shop, supplier, collect, pass, world: { smartstore, toss, st11 } }) => {
    const orders = markets.map((market) => [1, 2, 3, 4].map(() => shop(market).order()))
    await collect()
    const bad = orders.flatMap(([, second]) => second ?? [])
    const failure = (): Failure => {
      const rule: Failure = {
        before({ body }) {
          const text = JSON.stringify(body)
          const isBad = bad.some(
            ({ productOrderNo, purchase }) =>
              text.includes(productOrderNo) || text.includes(purchase.orderNo),
          )
          rule.status = isBad ? 500 : undefined
        },
      }
      return rule
    }
    // SmartStore checks all orders together first.
    smartstore.center.fail('POST /o/v3/oa/delivery/dispatch2', failure())
    toss.api.fail('PUT /api-public/v3/shopping-order/order/shipping-number', failure())
    st11.office.fail('POST /escrow/shipping/getInvoiceList.tmall?method=insertSendFinishProcess', failure())
    for (const order of orders.flat()) supplier.sends(order)
    await pass(4 * HOUR)
    for (const [index, market] of markets.entries()) {
      const sent = orders[index]?.map(({ invoiceNo }) => invoiceNo !== undefined)
      expect(sent, market).toEqual([true, false, true, true])
    }
  },
)

scene(
  'orders for which a marketplace is always busy hold up no others',
  async ({ shop, buyer, supplier, collect, fails, pass, shown }) => {
    const reason = '일시적인 오류가 발생했습니다. 잠시 후 다시 시도해 주세요.'
    const busy = { body: { resultType: 'FAIL', error: { reason }, message: reason } }
    const ordersOf = (market: (typeof markets)[number]) => [1, 2, 3].map(() => shop(market).order())
    const [sent, cancelled] = [markets.map(ordersOf), markets.map(ordersOf)]
    await collect()
    const bad = [...sent, ...cancelled].flatMap((orders) => orders.slice(0, 2))
    for (const market of markets) {
      const failure: Failure = {
        // SmartStore names each line for which it is busy, but some requests never get an answer.
        ...(market === 'smartstore' ? { ending: 'dropped' } : busy),
        when({ body }) {
          const text = JSON.stringify(body)
          // Toss names the request of a buyer by the end of the line's number.
          return bad.some(
            ({ productOrderNo, purchase }) =>
              text.includes(productOrderNo.slice(2)) || text.includes(purchase.orderNo),
          )
        },
      }
      fails(market, 'sending', failure)
      fails(market, 'approving', failure)
    }
    for (const order of sent.flat()) supplier.sends(order)
    for (const order of cancelled.flat()) buyer.cancels(order)
    await collect()
    await pass(5 * HOUR)
    const [parcels, refunds] = [sent, cancelled].map((all) => all.map((orders) => orders[2]))
    expect(parcels?.map((order) => order?.status)).toEqual(markets.map(() => 'DELIVERING'))
    expect(refunds?.map((order) => order?.claim)).toEqual(['CANCELING', 'CANCEL_DONE', 'CANCEL_DONE'])
    for (const order of cancelled.slice(0, 2).flatMap(([first]) => first ?? [])) {
      expect((await shown(order))?.autoCancel?.reason).toContain('마켓 승인 대기')
    }
  },
)

scene(
  'nothing is given up because a marketplace calls its own fault a refusal',
  async ({ shop, buyer, supplier, collect, fails, pass }) => {
    const message = '시스템 오류가 발생했습니다.'
    const results = [{ messageType: 'ERROR', message }]
    const bodies = {
      smartstore: { bSuccess: false, htReturnValue: { firstResultMessage: { message }, results } },
      toss: { resultType: 'FAIL', error: { reason: message } },
      st11: { result: 'FAIL', message },
    }
    for (const isWordless of [false, true]) {
      const [sent, cancelled] = [
        markets.map((market) => shop(market).order()),
        markets.map((market) => shop(market).order()),
      ]
      await collect()
      for (const market of markets) {
        const failure = isWordless ? { status: 400 } : { body: bodies[market] }
        fails(market, 'sending', failure, HOUR / 2)
        fails(market, 'approving', failure, HOUR / 2)
      }
      for (const order of sent) supplier.sends(order)
      for (const order of cancelled) buyer.cancels(order)
      await collect()
      await pass(4 * HOUR)
      expect(sent.map(({ status }) => status)).toEqual(markets.map(() => 'DELIVERING'))
      expect(cancelled.map(({ claim }) => claim)).toEqual(['CANCELING', 'CANCEL_DONE', 'CANCEL_DONE'])
    }
  },
)

scene(
  'a store never shows the orders of another one, whatever the center answers to the choice of a store',
  async ({ shop, buyer, supplier, collect, seller, pass, world: { smartstore } }) => {
    const order = shop('smartstore').order()
    await collect()
    const over = smartstore.center.fail('POST /api/login/change-channel', { body: '{}' })
    buyer.cancels(order)
    await collect()
    await collect()
    const { orders } = await seller.orders.get()
    const shown = orders.filter(({ productOrderNo }) => productOrderNo === order.productOrderNo)
    expect(shown.map(({ storeId }) => storeId)).toEqual([shop('smartstore').storeId])
    over()
    await pass(2 * HOUR)
    const { stores } = await seller.orders.get()
    expect(stores.filter(({ state }) => state !== 'ok')).toEqual([])
    expect(supplier.boughtFor(order)).toEqual([])
  },
)

scene(
  'an answer of the supplier that nobody can read is no refusal',
  async ({ shop, buyer, supplier, collect, fails, pass }) => {
    const [cancelled, fresh] = [shop('toss').order(), shop('toss').order()]
    await collect()
    fails('supplier', 'cancelling', { body: '{}' }, 10 * MINUTE)
    fails('supplier', 'checking', { body: '{"data":{"simul' }, 10 * MINUTE)
    buyer.cancels(cancelled)
    const late = shop('toss').order()
    await collect()
    await pass(2 * HOUR)
    expect([cancelled, fresh, late].map((order) => supplier.boughtFor(order).length)).toEqual([0, 1, 1])
  },
)

scene(
  'orders are bought after a supplier that refuses all of them for some minutes',
  async ({ shop, supplier, collect, fails, pass }) => {
    const failures = [{ status: 403 }, { body: { errors: [{ message: '처리할 수 없습니다.' }] } }]
    for (const failure of failures) {
      const orders = [shop('toss').order(), shop('st11').order()]
      fails('supplier', 'checking', failure, 10 * MINUTE)
      await collect()
      await pass(HOUR)
      expect(orders.map((order) => supplier.boughtFor(order).length)).toEqual([1, 1])
    }
  },
)

scene(
  'what was bought without an answer is cancelled with its order, also when the supplier refuses that at first',
  async ({ shop, buyer, supplier, collect, fails, pass }) => {
    const orders = [shop('toss').order(), shop('st11').order()]
    const leaving = [...orders]
    const before = () => leaving.splice(0, 1).forEach(buyer.cancels)
    fails('supplier', 'buying', { times: 2, ending: 'dropped', carriedOut: true, before })
    fails('supplier', 'cancelling', { times: 2, body: { errors: [{ message: '처리할 수 없습니다.' }] } })
    await collect()
    expect(orders.map(({ claim }) => claim)).toEqual(['CANCEL_DONE', 'CANCEL_DONE'])
    await pass(3 * HOUR)
    expect(orders.flatMap(supplier.boughtFor)).toEqual([])
  },
)

scene(
  'work goes on by itself after a minute in which a center knew no login',
  async ({ shop, supplier, collect, pass, world }) => {
    const sites = [...world.smartstore.sites, ...world.toss.sites, ...world.st11.sites]
    const ends = sites.map((site) => site.fail('* /*', { status: 401, body: {} }))
    world.time.after(3 * MINUTE, () => ends.forEach((end) => end()))
    await collect()
    const orders = markets.map((market) => shop(market).order())
    await pass(2 * HOUR)
    expect(orders.map((order) => supplier.boughtFor(order).length)).toEqual([1, 1, 1])
  },
)

scene('the stores of a login come back after their center has listed none', async (day) => {
  const { world, seller, restart, pass } = day
  const states = async () => {
    await seller.orders.refresh()
    await pass(5 * MINUTE)
    const { stores } = await seller.orders.get()
    return stores.filter(({ storeId }) => shops.has(storeId)).map(({ state }) => state)
  }
  const shops = new Set(
    world.shops.filter(({ market }) => market === 'smartstore').map(({ storeId }) => storeId),
  )
  // Nobody can log them in without a person.
  for (const storeId of shops) await seller.smartstore.clearCredential(storeId)
  const end = world.smartstore.center.fail('GET /api/login/channels', { body: [] })
  await restart()
  await pass(20 * MINUTE)
  expect(await states()).not.toContain('ok')
  end()
  expect(new Set(await states())).toEqual(new Set(['ok']))
})

scene(
  'a seller hears which confirmation may have arrived, however many orders the store has',
  async ({ shop, seller, collect, shown, fails }) => {
    await seller.app.setSettings({ autoOrderStores: {} })
    const [, order] = [shop('toss').order(), shop('toss').order(), shop('toss').order()]
    await collect()
    const { storeId = '', productOrderNo = '' } = (await shown(order)) ?? {}
    fails('toss', 'confirming', { ending: 'dropped' })
    await seller.actions.confirmMarketOrders(storeId, [productOrderNo]).catch(() => {})
    // The page has room for a month's orders in parts only.
    const unclear = await seller.orders.getUnclear(storeId)
    expect(unclear.map((line) => line.productOrderNo)).toEqual([productOrderNo])
  },
)
