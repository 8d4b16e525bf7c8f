import { expect } from 'vitest'
import { HOUR, MINUTE } from '../../shared/base/time'
import { marketAreas as markets } from '../../shared/market/marketplace'
import { claim, dispatch } from '../../stand-ins/orders/order'
import { hanaNaver, hanaSt11, hanaToss } from '../../stand-ins/seed'
import { scene } from './scene'

scene(
  'who confirms by hand reads what to do when a marketplace doesn’t take it',
  async ({ shop, seller, collect, shown, fails, pass }) => {
    await seller.app.setSettings({ autoOrderStores: {}, autoCancelStores: {} })
    for (const market of markets) {
      const order = shop(market).order()
      await collect()
      const { storeId, productOrderNo = '' } = (await shown(order)) ?? {}
      const reasonAfter = async (status: number) => {
        fails(market, 'confirming', { status, times: 1 })
        const { failed } = await seller.actions.confirmMarketOrders(String(storeId), [productOrderNo])
        await pass(HOUR)
        return failed.map(({ reason }) => reason).join()
      }
      expect(await reasonAfter(401), market).toMatch(/로그인이 필요합니다\.$/)
      expect(await reasonAfter(429), market).toMatch(/잠시 후 다시 시도하세요\.$/)
    }
  },
)

scene(
  'a tracking number that a colleague has registered a moment ago is no failure, another one is',
  async ({ shop, seller, collect, shown, secondComputer }) => {
    await seller.app.setSettings({ autoOrderStores: {}, autoCancelStores: {} })
    const other = await secondComputer()
    for (const market of markets) {
      const [same, differs] = [shop(market).order(), shop(market).order()]
      await collect()
      await other.collect()
      const { storeId } = shop(market)
      const lines = [await shown(same), await shown(differs)]
      const items = (...numbers: string[]) =>
        lines.map((line, index) => ({
          productOrderNo: line?.productOrderNo ?? '',
          deliveryCompanyCode: 'CJGLS',
          trackingNumber: numbers[index] ?? '',
        }))
      const options = { confirmFirst: true }
      await other.seller.actions.registerInvoices(storeId, items('612345678901', '612345678902'), options)
      const { registered } = await seller.actions.registerInvoices(
        storeId,
        items('612345678901', '612345678903'),
        options,
      )
      expect(registered, market).toEqual([lines[0]?.productOrderNo])
    }
  },
)

scene(
  'a cancellation that a colleague has approved a moment ago is no failure, a withdrawn one is',
  async ({ shop, seller, collect, shown, secondComputer, world: { time } }) => {
    const autoCancelStores = Object.fromEntries(markets.map((market) => [shop(market).storeId, false]))
    await seller.app.setSettings({ autoOrderStores: {}, autoCancelStores })
    const other = await secondComputer()
    await other.seller.app.setSettings({ autoOrderStores: {}, autoCancelStores })
    for (const market of markets) {
      const { storeId, order } = shop(market)
      const [approved, withdrawn] = [order(), order()]
      for (const one of [approved, withdrawn])
        Object.assign(one, { claim: 'CANCEL_REQUEST', claimedAt: time.now() })
      await collect()
      await other.collect()
      const numberOf = async (one: typeof approved) => (await shown(one))?.productOrderNo ?? ''
      const numbers = [await numberOf(approved), await numberOf(withdrawn)]
      await other.seller.actions.approveCancel(storeId, numbers.slice(0, 1))
      Object.assign(withdrawn, { claim: undefined, claimedAt: undefined })
      const result = await seller.actions.approveCancel(storeId, numbers)
      expect(result.approved, market).toEqual(numbers.slice(0, 1))
    }
  },
)

scene(
  'who presses in a long pause of a marketplace reads of the pause, not of a lost connection',
  async ({ shop, seller, collect, shown, fails, pass }) => {
    await seller.app.setSettings({ autoOrderStores: {} })
    for (const market of markets) {
      const order = shop(market).order()
      await collect()
      const { storeId, productOrderNo = '' } = (await shown(order)) ?? {}
      const confirm = () =>
        seller.actions.confirmMarketOrders(String(storeId), [productOrderNo]).then(JSON.stringify, String)
      for (const waits of [10, 20]) {
        fails(market, 'confirming', { status: 429, times: 1 })
        await confirm()
        await pass(waits * MINUTE)
      }
      expect(await confirm(), market).toMatch(/요청이 많다며/)
    }
  },
)

scene(
  'who deletes or registers products reads what to do when a marketplace doesn’t list them',
  async ({ shop, seller, fails, pass }) => {
    for (const market of markets) {
      const { storeId } = shop(market)
      for (const status of [401, 429, 500]) {
        const over = fails(market, 'products', { status })
        const request = { count: 1, order: 'oldest' }
        const preview = seller.actions.previewProductDeletion(storeId, request)
        const previewed = await preview.then(JSON.stringify, String)
        await seller.actions.deleteProducts(storeId, request)
        await pass(2 * MINUTE)
        await seller.actions.addRandomProducts(storeId, request)
        await pass(2 * MINUTE)
        over()
        const deletion = await seller.productDeletion.get(storeId)
        const registration = await seller.productRegistration.get(storeId)
        for (const text of [previewed, deletion?.error, registration?.error]) {
          expect(text, `${market} ${status}`).toMatch(/(로그인이 필요합니다|다시 시도하세요)\./)
        }
        await pass(30 * MINUTE)
      }
    }
  },
)

scene(
  'who registers products reads in words why a marketplace that breaks down has taken none',
  async ({ shop, seller, fails, pass }) => {
    for (const market of markets) {
      const { storeId } = shop(market)
      fails(market, 'preparing', { status: 500 })
      await seller.actions.addRandomProducts(storeId, { count: 4 })
      await pass(10 * MINUTE)
      const { error, result } = (await seller.productRegistration.get(storeId)) ?? {}
      const reasons = [...(result?.failed ?? []), ...(result?.excluded ?? [])].map(({ reason }) => reason)
      expect([error, result?.stopped, ...reasons].join('\n'), market).toMatch(/응답하지 않습니다/)
      expect([error, result?.stopped, ...reasons].join('\n'), market).not.toMatch(/HTTP/)
    }
  },
)

scene(
  'who rejects a return while logged out reads that a login is missing',
  async ({ shop, seller, collect, world: { toss, st11 } }) => {
    toss.center.events.get('login-ends')?.run({ email: hanaToss.email })
    st11.login.events.get('login-ends')?.run({ loginId: hanaSt11.loginId })
    await collect()
    const reject = (market: 'toss' | 'st11') =>
      seller.actions.handleReturn(shop(market).storeId, ['1'], 'reject').then(JSON.stringify, String)
    expect(await reject('toss')).toMatch('토스쇼핑 로그인이 필요합니다')
    expect(await reject('st11')).toMatch('11번가 로그인이 필요합니다')
  },
)

scene(
  'who buys for a store whose login has just ended reads where to log in',
  async ({ shop, seller, collect, buys, supplier, pass, world: { smartstore, toss, st11 } }) => {
    await seller.app.setSettings({ autoOrderStores: {} })
    const orders = markets.flatMap((market) => [shop(market).order(), shop(market).order()])
    await collect()
    await pass(5 * MINUTE)
    smartstore.center.events.get('login-ends')?.run({ naverId: hanaNaver.naverId })
    toss.center.events.get('login-ends')?.run({ email: hanaToss.email })
    st11.login.events.get('login-ends')?.run({ loginId: hanaSt11.loginId })
    for (const order of orders) {
      expect(await buys(order).then(JSON.stringify, String)).toMatch(/스토어에 로그인한 뒤 다시 시도하세요/)
      expect(supplier.boughtFor(order)).toEqual([])
    }
  },
)

scene(
  'the seller hears of goods sent from the shelf that were bought, and not of numbers typed while the supplier lists nothing',
  async ({ shop, supplier, collect, pass, told, fails, world: { time } }) => {
    const pairs = markets.map((market) => [shop(market).order(), shop(market).order()] as const)
    await collect()
    const over = fails('supplier', 'purchases', { status: 500 })
    for (const [sent] of pairs) {
      supplier.sends(sent)
      const [parcel] = supplier.boughtFor(sent).flatMap(({ products }) => products)
      dispatch(sent, 'CJGLS', String(parcel?.trackingNumber), time.now())
    }
    await pass(HOUR)
    over()
    for (const [, onShelf] of pairs) dispatch(onShelf, 'CJGLS', '612345678901', time.now())
    await pass(HOUR)
    expect((await told()).filter((text) => text.includes('따로 발송됨'))).toHaveLength(pairs.length)
  },
)

scene(
  'what somebody has bought in place of the goods is neither bought again nor refunded, whatever the memo says',
  async ({ shop, colleague, supplier, collect, pass, told, world: { time, warehouse } }) => {
    const cases = markets.map((market) => {
      const { order } = shop(market)
      const [open, cancelled, sent] = [order(), order(), order()]
      const [other, further, namesake] = [order(), order(), order()]
      colleague.buysInstead(open, other, '네이버')
      colleague.buysInstead(cancelled, other, '네이버')
      const parcels = colleague.buysInstead(sent, other, market === 'toss' ? '' : '네이버')
      cancelled.placedAt = sent.placedAt = time.now()
      // Nobody has bought anything for these.
      colleague.buysByHand(other, '네이버')
      further.purchase.buyer = other.purchase.buyer
      namesake.purchase.buyer = { ...open.purchase.buyer, phone: '010-7777-1234' }
      return { open, cancelled, parcels, unbought: [further, namesake] }
    })
    await collect()
    for (const { cancelled, parcels } of cases) {
      claim(cancelled, 'CANCEL', time.now())
      for (const parcel of parcels) warehouse.advance(parcel, 'shipped')
    }
    await collect()
    await pass(3 * HOUR)
    const bought = cases.map(({ open, unbought }) =>
      [open, ...unbought].map((order) => supplier.boughtFor(order).length),
    )
    expect(bought).toEqual(markets.map(() => [0, 1, 1]))
    expect(cases.map(({ cancelled }) => cancelled.claim)).toEqual(markets.map(() => 'CANCEL_REQUEST'))
    const news = await told()
    for (const text of ['자동 발주하지 못한', '발주 연결 확인 필요', '송장 확인 필요']) {
      expect(
        news.filter((one) => one.includes(text)),
        text,
      ).toHaveLength(markets.length)
    }
  },
)

scene(
  'the seller hears of what was bought by hand for an order that is cancelled at once, unless the buyer has ordered again',
  async ({ shop, colleague, buyer, collect, restart, told, world: { time } }) => {
    const cases = markets.map((market) => {
      const { order, product } = shop(market)
      const [now, whileClosed] = [order(), order()]
      const wanted = product()
      const [before, again] = [order(wanted), order(wanted)]
      again.option = before.option
      again.purchase.buyer = before.purchase.buyer
      const [first, second] = [order(), order()]
      second.purchase.buyer = first.purchase.buyer
      for (const one of [now, whileClosed, again]) colleague.buysByHand(one, '네이버')
      colleague.buysByHand(first, '네이버', second)
      return { now, whileClosed, before, first }
    })
    await collect()
    for (const { now, before, first } of cases) [now, before, first].forEach(buyer.cancels)
    await collect()
    time.after(MINUTE, () => cases.forEach(({ whileClosed }) => buyer.cancels(whileClosed)))
    await restart(10 * MINUTE)
    await collect()
    const news = await told()
    const asksFor = ({ purchase }: (typeof cases)[0]['now']) =>
      news.filter((text) => text.includes(`…${purchase.orderNo.slice(-6)} · 오너클랜 발주 연결`)).length
    const asked = cases.map(({ now, whileClosed, first, before }) =>
      [now, whileClosed, first, before].map(asksFor),
    )
    expect(asked).toEqual(markets.map(() => [1, 1, 1, 0]))
  },
)
