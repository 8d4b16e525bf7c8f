import { expect } from 'vitest'
import { HOUR } from '../../shared/base/time'
import { marketAreas as markets } from '../../shared/market/marketplace'
import { scene } from './scene'

/* What somebody notes or changes at the supplier's own site. */

scene(
  'an order is not bought again when its purchase has another memo and receiver, unless that is for another order now',
  async ({ shop, colleague, collect, supplier, buys }) => {
    const cases = markets.map((market) => {
      const { product, order } = shop(market)
      const wanted = product()
      const [rewritten, wrong] = [order(), order(wanted)]
      return {
        rewritten,
        wrong,
        wanted,
        order,
        bought: [rewritten, wrong].flatMap((one) => colleague.buysByHand(one)),
      }
    })
    await collect()
    for (const { bought, wrong, wanted, order } of cases) {
      const [first, second] = bought
      if (first === undefined || second === undefined) throw new Error('Not bought')
      Object.assign(first, { note: '경비실에', sellerNote: '' })
      Object.assign(first.shippingInfo.recipient, { name: '이웃집', phoneNumber: '010-4444-5555' })
      const right = Object.assign(order(wanted), { option: wrong.option, quantity: wrong.quantity })
      const { orderNo, buyer } = right.purchase
      Object.assign(second, { note: orderNo, sellerNote: orderNo })
      Object.assign(second.shippingInfo.recipient, { name: buyer.name, phoneNumber: buyer.phone })
    }
    await collect()
    const again = cases.map(({ rewritten, wrong }) =>
      [rewritten, wrong].map((one) => supplier.boughtFor(one).length),
    )
    expect(again).toEqual(markets.map(() => [0, 1]))
    for (const { rewritten } of cases) await expect(buys(rewritten)).rejects.toThrow()
  },
)

scene(
  'goods of which the supplier has cancelled some pieces are not registered as sent by themselves',
  async ({ shop, collect, supplier, told }) => {
    const orders = markets.flatMap((market) => {
      const { order } = shop(market)
      return [2, 3].map((quantity) => Object.assign(order(), { quantity }))
    })
    await collect()
    for (const order of orders) {
      for (const { products } of supplier.boughtFor(order))
        for (const product of products) product.quantity = 2
      supplier.sends(order)
    }
    await collect()
    expect(orders.map(({ status }) => status)).toEqual(markets.flatMap(() => ['DELIVERING', 'PAYED']))
    const asks = (await told()).filter((text) => text.includes('오너클랜 송장 확인 필요'))
    expect(asks).toHaveLength(markets.length)
  },
)

scene(
  'goods for somebody else that were noted with the number of an order do not count as bought for it',
  async ({ shop, colleague, collect, pass, shown, told, world: { time } }) => {
    const orders = markets.flatMap((market) =>
      [true, false].map((isForBuyer) => {
        const { order } = shop(market)
        const [noted, other] = [order(), order()]
        if (isForBuyer) other.purchase.buyer = noted.purchase.buyer
        colleague.buysByHand(other, noted.purchase.orderNo)
        // It was ordered on the telephone.
        Object.assign(other, { status: 'CANCELED', claim: 'CANCEL_DONE', claimedAt: time.now() })
        return noted
      }),
    )
    await collect()
    await pass(3 * HOUR)
    const states: unknown[] = []
    for (const order of orders) states.push((await shown(order))?.ownerclan?.state)
    expect(states).toEqual(markets.flatMap(() => ['ordered', 'review']))
    const asks = (await told()).filter((text) => text.includes('자동 발주하지 못한 주문 1건'))
    expect(asks).toHaveLength(markets.length)
  },
)

scene(
  'the buyer gets the number of what was bought automatically, whatever its memo says by now',
  async ({ shop, collect, supplier, world: { warehouse } }) => {
    const orders = markets.map((market) => shop(market).order())
    await collect()
    for (const purchase of orders.flatMap(supplier.boughtFor)) {
      Object.assign(purchase, { note: '합포장 부탁', sellerNote: '' })
      warehouse.advance(purchase, 'shipped')
    }
    await collect()
    expect(orders.map(({ status }) => status)).toEqual(markets.map(() => 'DELIVERING'))
  },
)
