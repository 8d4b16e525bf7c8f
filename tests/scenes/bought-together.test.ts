import { expect } from 'vitest'
import { HOUR } from '../../shared/base/time'
import { marketAreas as markets } from '../../shared/market/marketplace'
import { claim } from '../../stand-ins/orders/order'
import { scene } from './scene'

/* A person buys for several orders of a buyer at once, and notes one number. */

scene(
  'what a person has bought for two orders of a buyer at once is not bought again',
  async ({ shop, colleague, collect, supplier, world: { warehouse } }) => {
    const pairs = markets.flatMap((market) =>
      [true, false].map((isAlike) => {
        const { product, order } = shop(market)
        const wanted = product()
        const first = order(wanted)
        const second = order(isAlike ? wanted : product())
        if (isAlike) second.option = first.option
        const item = warehouse.itemFor(second.goods)
        if (!isAlike && item) item.sender = 'somebody else'
        second.purchase.buyer = first.purchase.buyer
        colleague.buysByHand(first, first.purchase.orderNo, second)
        return [first, second] as const
      }),
    )
    // These were bought apart, and the buyer orders the same once more.
    const again = markets.map((market) => {
      const { product, order } = shop(market)
      const wanted = product()
      const [first, second] = [order(wanted), order(wanted)]
      second.purchase.buyer = first.purchase.buyer
      colleague.buysByHand(first)
      return second
    })
    await collect()
    expect(pairs.map(([, second]) => supplier.boughtFor(second))).toEqual(pairs.map(() => []))
    expect(again.map((order) => supplier.boughtFor(order).length)).toEqual(again.map(() => 1))
  },
)

scene(
  'goods that were bought with the number of another order are not bought again, nor sent for that one',
  async ({ shop, colleague, collect, supplier, world: { warehouse } }) => {
    const cases = markets.flatMap((market) =>
      (['mixed up', 'cancelled in part', 'replaced'] as const).map((kind) => {
        const { product, order } = shop(market)
        const [one, other, replacement] = [order(product()), order(product()), order(product())]
        for (const { purchase } of [other, replacement]) purchase.buyer = one.purchase.buyer
        const item = warehouse.itemFor(other.goods)
        const number = one.purchase.orderNo
        if (item) item.sender = number
        if (kind === 'mixed up') colleague.buysByHand(other, number)
        if (kind === 'replaced') colleague.buysByHand(replacement, number)
        if (kind === 'cancelled in part') {
          const [sold] = colleague.buysByHand(one, number, other)
          if (sold) warehouse.advance(sold, 'cancelled')
        }
        // The buyer of the replacement has not ordered that, too.
        replacement.purchase.buyer = order().purchase.buyer
        return { kind, one, other }
      }),
    )
    await collect()
    for (const { one } of cases) supplier.sends(one)
    await collect()
    expect(cases.map(({ one, other }) => [one.status, supplier.boughtFor(other).length])).toEqual(
      cases.map(({ kind }) => (kind === 'replaced' ? ['DELIVERING', 1] : ['PAYED', 0])),
    )
  },
)

scene(
  'what was bought at once for two orders of a buyer is neither cancelled nor refunded for one of them',
  async ({ shop, colleague, collect, told, world: { time } }) => {
    const cases = markets.flatMap((market) =>
      (['the first', 'the second', 'the only one, with more pieces'] as const).map((which) => {
        const { product, order } = shop(market)
        const wanted = product()
        const first = order(wanted)
        const second = which === 'the only one, with more pieces' ? first : order(wanted)
        Object.assign(second, { option: first.option }).purchase.buyer = first.purchase.buyer
        const bought = colleague.buysByHand(first, first.purchase.orderNo, second)
        return { cancelled: which === 'the second' ? second : first, orders: [first, second], bought }
      }),
    )
    for (const order of cases.flatMap(({ orders }) => orders)) order.placedAt = time.now()
    await collect()
    for (const { cancelled } of cases) claim(cancelled, 'CANCEL', time.now())
    await collect()
    expect(
      cases.map(({ cancelled, bought }) => [cancelled.claim, bought.map(({ status }) => status)]),
    ).toEqual(cases.map(() => ['CANCEL_REQUEST', ['paid']]))
    const asks = (await told()).filter((text) => /발주 연결 확인 필요|취소되지 않은 상품 포함/.test(text))
    expect(asks).toHaveLength(cases.length)
  },
)

scene(
  'for whom something was bought is still known after a restart, when the buyer has cancelled the order in its memo',
  async ({ shop, colleague, collect, restart, buyer, supplier }) => {
    const pairs = markets.flatMap((market) =>
      [true, false].map((isTogether) => {
        const { product, order } = shop(market)
        const wanted = product()
        const [first, second] = [order(wanted), order(wanted)]
        second.option = first.option
        second.purchase.buyer = first.purchase.buyer
        const [bought] = colleague.buysByHand(first, first.purchase.orderNo, ...(isTogether ? [second] : []))
        return { isTogether, first, second, bought }
      }),
    )
    await collect()
    await restart()
    for (const { first } of pairs) buyer.cancels(first)
    await collect()
    const ends = pairs.map(({ second, bought }) => [bought?.status, supplier.boughtFor(second).length])
    expect(ends).toEqual(pairs.map(({ isTogether }) => (isTogether ? ['paid', 0] : ['cancelled', 1])))
  },
)

scene(
  'a purchase that names two orders of a buyer and has the goods of one is registered for neither by itself',
  async ({ shop, colleague, collect, buys, told, world: { warehouse } }) => {
    const cases = markets.flatMap((market) =>
      [true, false].map((isWhole) => {
        const { product, order } = shop(market)
        const wanted = product()
        const [first, second] = [order(wanted), order(wanted)]
        Object.assign(second, { option: first.option, quantity: first.quantity })
        second.purchase.buyer = first.purchase.buyer
        const memo = `${first.purchase.orderNo} ${second.purchase.orderNo}`
        const bought = colleague.buysByHand(first, memo, ...(isWhole ? [second] : []))
        return { isWhole, orders: [first, second], bought }
      }),
    )
    await collect()
    // Who wants to buy what is missing hears of the purchase, which must not count as this order's then.
    for (const { isWhole, orders } of cases) {
      if (!isWhole && orders[1]) await expect(buys(orders[1])).rejects.toThrow('OC_ALREADY_PLACED')
    }
    for (const purchase of cases.flatMap(({ bought }) => bought)) warehouse.advance(purchase, 'shipped')
    await collect()
    const statuses = cases.map(({ orders }) => orders.map(({ status }) => status))
    expect(statuses).toEqual(cases.map(({ isWhole }) => Array(2).fill(isWhole ? 'DELIVERING' : 'PAYED')))
    const asks = (await told()).filter((text) => text.includes('오너클랜 송장 확인 필요'))
    expect(asks).toHaveLength(2 * markets.length)
  },
)

scene(
  'what was bought for another buyer at once, or for a name with a title, is not bought again',
  async ({ shop, colleague, collect, supplier }) => {
    const bought = markets.flatMap((market) => {
      const { order } = shop(market)
      const [one, other, titled] = [order(), order(), order()]
      colleague.buysByHand(one, one.purchase.orderNo, other)
      const { buyer } = titled.purchase
      titled.purchase.buyer = { ...buyer, name: `${buyer.name} 님` }
      colleague.buysByHand(titled, '네이버')
      titled.purchase.buyer = buyer
      return { other, titled }
    })
    await collect()
    const again = bought.flatMap(({ other, titled }) => [
      ...supplier.boughtFor(other),
      ...supplier.boughtFor(titled),
    ])
    expect(again).toEqual([])
    // Whoever orders the same later needs a purchase.
    const later = markets.map((market, index) => {
      const { listings, order } = shop(market)
      const { other } = bought[index] ?? {}
      return order(listings().find(({ productNo }) => productNo === other?.goods.productNo))
    })
    await collect()
    expect(later.map((order) => supplier.boughtFor(order).length)).toEqual(markets.map(() => 1))
  },
)

scene(
  'the number of a parcel to the own shelf is not told to the buyer, and the seller is asked for the right one',
  async ({ shop, colleague, collect, supplier, pass, told }) => {
    const kinds = ['shelf', 'other phone'] as const
    const orders = markets.flatMap((market) =>
      kinds.map((kind) => {
        const order = shop(market).order()
        const { buyer } = order.purchase
        const name = kind === 'shelf' ? '하나생활마켓' : buyer.name
        order.purchase.buyer = { ...buyer, name, phone: '02-000-0000' }
        colleague.buysByHand(order)
        order.purchase.buyer = buyer
        return order
      }),
    )
    await collect()
    for (const order of orders) supplier.sends(order)
    await collect()
    await pass(4 * HOUR)
    expect(orders.map(({ status }) => status)).toEqual(markets.flatMap(() => ['PAYED', 'DELIVERING']))
    const asks = (await told()).filter((text) => text.includes('구매자에게 보낸 송장 없음'))
    expect(asks).toHaveLength(markets.length)
  },
)

scene(
  'the seller hears of goods that a colleague buys once more without a number, unless another order needs them',
  async ({ shop, colleague, collect, supplier, told }) => {
    const orders = markets.map((market) => {
      const { product, order } = shop(market)
      const wanted = product()
      return { again: order(wanted), once: order(wanted), wanted, order }
    })
    await collect()
    for (const { again, once, wanted, order } of orders) {
      colleague.buysByHand(again, '네이버')
      const next = Object.assign(order(wanted), { option: once.option, quantity: once.quantity })
      next.purchase.buyer = once.purchase.buyer
      colleague.buysByHand(next, '')
    }
    await collect()
    const twice = (await told()).filter((text) => text.includes('중복 발주 의심'))
    expect(twice).toHaveLength(markets.length)
    expect(orders.map(({ again }) => supplier.boughtFor(again).length)).toEqual(markets.map(() => 1))
  },
)

scene(
  'pieces that were bought one by one are no double purchase, and all are cancelled with their order',
  async ({ shop, colleague, buyer, collect, told }) => {
    const orders = markets.map((market) => {
      const order = Object.assign(shop(market).order(), { quantity: 1 })
      const bought = [...colleague.buysByHand(order), ...colleague.buysByHand(order)]
      order.quantity = 2
      return { order, bought }
    })
    await collect()
    expect((await told()).filter((text) => text.includes('중복 발주 의심'))).toEqual([])
    for (const { order } of orders) buyer.cancels(order)
    await collect()
    const ends = orders.map(({ order, bought }) => [order.claim, ...bought.map(({ status }) => status)])
    expect(ends).toEqual(markets.map(() => ['CANCEL_DONE', 'cancelled', 'cancelled']))
  },
)

scene(
  'of two colours the one that somebody has bought gets its tracking number, and the other none',
  async ({ shop, colleague, collect, supplier }) => {
    const orders = markets.map((market) => {
      const { listings, order } = shop(market)
      const coloured = listings().find(({ state, item }) => state === 'on sale' && item?.options.length === 3)
      const [bought, missing] = [order(coloured), order(coloured)]
      missing.purchase = bought.purchase
      const colours = coloured?.item?.options.map(
        ({ optionAttributes: [colour] }) => `색상: ${colour?.value}`,
      )
      for (const [index, one] of [bought, missing].entries()) Object.assign(one, { option: colours?.[index] })
      colleague.buysByHand(bought)
      return [bought, missing] as const
    })
    await collect()
    for (const [bought] of orders) supplier.sends(bought)
    await collect()
    const statuses = orders.map((lines) => lines.map(({ status }) => status))
    expect(statuses).toEqual(markets.map(() => ['DELIVERING', 'PAYED']))
    expect(orders.map(([bought]) => supplier.boughtFor(bought).length)).toEqual(markets.map(() => 1))
  },
)
