import { MINUTE } from '../../../shared/base/time'
import type { OrderLine } from '../../../shared/orders/order-line'
import type { Clock } from '../../base/clock'
import { type KeptState, keepState, type StateFile } from '../../base/state-file'
import type { ToldLines } from '../../market/orders/lasting-lines'

type Amounts = Pick<OrderLine, 'amount' | 'deliveryFee' | 'settlementAmount'>
type StoreAmounts = ReadonlyMap<string, Amounts>

/** So many deliveries tell them again after a restart. */
const NEWEST = 1000
/** More than the orders that are listed of a store. */
const MOST = 5000

interface KeptAmountsDeps {
  clock: Pick<Clock, 'now' | 'after'>
  /** `order-amounts.json` */
  file: StateFile
}

/**
 * What the buyers of busy stores have paid, from run to run: the center tells it of the newest deliveries only. These are
 * told again, so all stores of a collection can wait to be written together.
 */
export class KeptAmounts implements ToldLines {
  readonly #stores = new Map<string, StoreAmounts>()
  readonly #kept: KeptState
  #isWaiting = false

  constructor(private readonly deps: KeptAmountsDeps) {
    this.#kept = keepState({
      ...deps,
      parse: storesIn,
      take: (saved) => {
        for (const [storeId, amounts] of saved)
          this.#stores.set(storeId, new Map([...amounts, ...(this.#stores.get(storeId) ?? [])]))
      },
      content: () =>
        [...this.#stores]
          .filter(([, amounts]) => amounts.size > NEWEST)
          .map(([storeId, amounts]) => [storeId, [...amounts].slice(-MOST).map(rowOf)]),
      forget: () => this.#stores.clear(),
    })
  }

  get(storeId: string): StoreAmounts | undefined {
    return this.#stores.get(storeId)
  }

  set(storeId: string, amounts: StoreAmounts) {
    this.#stores.set(storeId, amounts)
    if (this.#isWaiting) return
    this.#isWaiting = true
    this.deps.clock.after(5 * MINUTE, () => this.#save(), { background: true })
  }

  delete(storeId: string) {
    this.#stores.delete(storeId)
  }

  #save() {
    this.#isWaiting = false
    this.#kept.trySave()
  }
}

const rowOf = ([productOrderNo, { amount, deliveryFee, settlementAmount }]: [string, Amounts]) => [
  productOrderNo,
  amount,
  deliveryFee ?? 0,
  settlementAmount,
]

/** Rows that make no sense are left out: the board shows that it doesn't know these amounts. */
function storesIn(json: unknown): [string, StoreAmounts][] {
  if (!Array.isArray(json)) throw new Error('Not a list of stores')
  return json
    .filter(Array.isArray)
    .flatMap(([storeId, rows]: unknown[]) =>
      typeof storeId === 'string' && Array.isArray(rows)
        ? [[storeId, new Map(rows.filter(Array.isArray).flatMap(amountsIn))]]
        : [],
    )
}

function amountsIn([productOrderNo, amount, deliveryFee, settlementAmount]: unknown[]): [string, Amounts][] {
  if (typeof productOrderNo !== 'string' || typeof amount !== 'number') return []
  const known = {
    amount,
    deliveryFee: typeof deliveryFee === 'number' && deliveryFee > 0 ? deliveryFee : undefined,
    settlementAmount: typeof settlementAmount === 'number' ? settlementAmount : undefined,
  }
  return [[productOrderNo, known]]
}
