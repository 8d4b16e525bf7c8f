import { SECOND } from '../../../shared/base/time'
import { OwnerclanOrderError } from '../../../shared/ownerclan/order-error'
import type { OwnerclanOrder } from '../../../shared/ownerclan/purchase-record'
import { ownerclanCreatedAt, purchaseIdOf } from '../../../shared/ownerclan/purchases'
import type { Clock } from '../../base/clock'
import type { OwnerclanClient } from '../client'
import { namesOrder } from './duplicates'
import type { OrderContext } from './order-context'
import { alreadyPlaced, type PurchaseCheck } from './purchase-check'

/** How often the list is read until it has what was just bought. */
const READINGS = 3

interface SecondPurchaseDeps {
  clock: Pick<Clock, 'sleep'>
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
    const isOwn = (purchase: OwnerclanOrder) => own.includes(idOf(purchase))
    const live = await this.#listed(context, own, checkedAt)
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
    this.deps.check.record(
      context,
      live.filter((purchase) => !gone.has(idOf(purchase))),
    )
    if (gone.size === own.length) throw alreadyPlaced()
    return own.filter((id) => !gone.has(id))
  }

  /**
   * All purchases for the order, once our own are among them: then those that were made before are, too. Returns none when
   * the list can't be read. The next collection shows what was bought twice, and the seller is told.
   */
  async #listed(context: OrderContext, own: readonly string[], checkedAt: number): Promise<OwnerclanOrder[]> {
    const numbers = [context.orderNo, ...context.productOrderNos]
    for (let reading = 1; reading <= READINGS; reading++) {
      /* oxlint-disable no-await-in-loop -- one after the other */
      if (reading > 1) await this.deps.clock.sleep(SECOND)
      const list = await this.deps.check.read(context, checkedAt).catch(() => undefined)
      /* oxlint-enable no-await-in-loop */
      if (list === undefined) break
      const live = list.orders.filter(
        (purchase) =>
          !purchase.status?.startsWith('cancel') && numbers.some((number) => namesOrder(purchase, number)),
      )
      if (own.every((id) => live.some((purchase) => idOf(purchase) === id))) return live
    }
    return []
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
