import { OwnerclanOrderError } from '../../../shared/ownerclan/order-error'
import type { OwnerclanOrder } from '../../../shared/ownerclan/purchase-record'
import { ownerclanCreatedAt, purchaseIdOf } from '../../../shared/ownerclan/purchases'
import type { OwnerclanClient } from '../client'
import { namesOrder } from './duplicates'
import type { OrderContext } from './order-context'
import { alreadyPlaced, type PurchaseCheck } from './purchase-check'

interface SecondPurchaseDeps {
  client: Pick<OwnerclanClient, 'cancelOrder' | 'getOrderState'>
  check: PurchaseCheck
}

/**
 * Two people may buy the same order on two computers at the same moment: neither finds the other's purchase before. So
 * whoever has bought looks again, and takes the own purchase back if it was the later one. Only what the supplier's list
 * says decides that, so that both computers find the same.
 */
export class SecondPurchase {
  constructor(private readonly deps: SecondPurchaseDeps) {}

  /**
   * `own`: what was just bought for the order. `checkedAt`: when nobody had bought it yet. Returns what is left of it, and
   * throws when that is nothing, or when a person has to put it right.
   */
  async takeBack(context: OrderContext, own: readonly string[], checkedAt: number): Promise<string[]> {
    const { check } = this.deps
    // Without the list, the next collection shows what was bought twice, and the seller is told.
    const { orders } = await check.read(context, checkedAt).catch(() => ({ orders: [] }))
    const numbers = [context.orderNo, ...context.productOrderNos]
    const live = orders.filter(
      (purchase) =>
        !purchase.status?.startsWith('cancel') && numbers.some((number) => namesOrder(purchase, number)),
    )
    const isOwn = (purchase: OwnerclanOrder) => own.includes(idOf(purchase))
    if (live.filter(isOwn).length < own.length) return [...own]
    const gone = new Set<string>()
    for (const purchase of live.filter(isOwn)) {
      const earlier = live.filter((other) => !isOwn(other) && isBefore(other, purchase))
      const shared = sharedGoods(purchase, earlier)
      if (shared === 'none') continue
      // oxlint-disable-next-line no-await-in-loop -- the supplier is asked one thing at a time
      if (shared === 'some' || !(await this.#cancel(context, idOf(purchase)))) throw boughtTwice(purchase)
      gone.add(idOf(purchase))
    }
    if (gone.size === 0) return [...own]
    check.record(
      context,
      live.filter((purchase) => !gone.has(idOf(purchase))),
    )
    if (gone.size === own.length) throw alreadyPlaced()
    return own.filter((id) => !gone.has(id))
  }

  async #cancel({ token }: OrderContext, id: string): Promise<boolean> {
    const { client } = this.deps
    const status = await client.cancelOrder(token, id).catch(() => undefined)
    if (status === 'cancelled') return true
    const state = await client.getOrderState(token, id).catch(() => undefined)
    return state?.status === 'cancelled'
  }
}

const boughtTwice = (purchase: OwnerclanOrder) =>
  new OwnerclanOrderError(
    'OC_ALREADY_PLACED',
    `다른 곳에서도 같은 순간에 이 주문을 발주했습니다. 두 번 주문된 상품을 오너클랜에서 취소하세요: 주문 ${idOf(purchase)}`,
  )

const idOf = (purchase: OwnerclanOrder) => purchaseIdOf(purchase) ?? ''

const ids = new Intl.Collator('en', { numeric: true })

/** Some times have only whole seconds. Of the same second, the higher number is the later one. */
function isBefore(one: OwnerclanOrder, other: OwnerclanOrder): boolean {
  const seconds = ({ createdAt }: OwnerclanOrder) => Math.floor((ownerclanCreatedAt(createdAt) ?? NaN) / 1000)
  const difference = seconds(one) - seconds(other)
  return difference < 0 || (difference === 0 && ids.compare(idOf(one), idOf(other)) < 0)
}

/** How much of a purchase the others hold as well. */
function sharedGoods(purchase: OwnerclanOrder, others: readonly OwnerclanOrder[]): 'all' | 'some' | 'none' {
  const bought = goodsIn(others)
  const own = [...goodsIn([purchase])]
  if (!own.some(([goods]) => bought.has(goods))) return 'none'
  return own.every(([goods, quantity]) => (bought.get(goods) ?? 0) >= quantity) ? 'all' : 'some'
}

/** The quantity of each item in each option. */
function goodsIn(purchases: readonly OwnerclanOrder[]): Map<string, number> {
  const goods = new Map<string, number>()
  for (const { itemKey, itemOptionInfo, quantity } of purchases.flatMap(({ products }) => products ?? [])) {
    const key = JSON.stringify([itemKey, itemOptionInfo?.optionAttributes?.map(({ value }) => value) ?? []])
    goods.set(key, (goods.get(key) ?? 0) + (quantity ?? 0))
  }
  return goods
}
