import type { OrderLine } from '../../../shared/orders/order-line'
import { ownerclanQueryFrom } from '../../../shared/ownerclan/link-cache'
import { boughtElsewhere } from '../../../shared/ownerclan/match'
import type { OrderedLine } from '../../../shared/ownerclan/purchase-account'
import { PurchaseIndex } from '../../../shared/ownerclan/purchase-index'
import type { CollectorStore } from '../../../shared/stores/store-record'
import type { Clock } from '../../base/clock'
import type { OwnerclanClient } from '../client'

interface OtherAccountsDeps {
  clock: Pick<Clock, 'now'>
  client: Pick<OwnerclanClient, 'getToken' | 'findOrders'>
  orderedLines: () => readonly OrderedLine[]
}

/** Lines whose purchases were looked for with their own account. */
interface Looked {
  userName: string
  open: readonly OrderLine[]
}

/** Finds orders that somebody has bought with the account of another store. */
export class OtherAccounts {
  /** By the name of the account, as they were last read. */
  readonly #purchases = new Map<string, PurchaseIndex>()

  constructor(private readonly deps: OtherAccountsDeps) {}

  /** Keeps what was just read for the account's own orders. */
  keep(userName: string, purchases: PurchaseIndex) {
    this.#purchases.set(userName, purchases)
  }

  async look(stores: readonly CollectorStore[], groups: readonly Looked[], signal: AbortSignal) {
    const passwords = new Map(
      stores.map(({ ownerclanUserName = '', ownerclanPassword = '' }) => [
        ownerclanUserName,
        ownerclanPassword,
      ]),
    )
    for (const name of this.#purchases.keys()) if (!passwords.has(name)) this.#purchases.delete(name)
    const isUnbought = ({ ownerclan }: OrderLine) => ownerclan?.state === 'not-ordered'
    const unbought = groups.flatMap(({ open }) => open.filter(isUnbought))
    if (unbought.length === 0) return
    const from = ownerclanQueryFrom(unbought, this.deps.clock.now())
    for (const [name, password] of passwords) {
      if (signal.aborted) return
      // Nobody has asked for a store that has nothing to send.
      const isAsked = name === '' || password === '' || groups.some(({ userName }) => userName === name)
      // The supplier is asked one thing at a time. While it doesn't answer, what was known before has to do.
      if (!isAsked) await this.#read(name, password, from).catch(() => {})
    }
    for (const { userName, open } of groups) {
      const others = new Map(this.#purchases)
      others.delete(userName)
      for (const line of open.filter(isUnbought)) {
        line.ownerclan = boughtElsewhere(line, [...others.values()]) ?? line.ownerclan
      }
    }
  }

  async #read(userName: string, password: string, from: number) {
    const { clock, client, orderedLines } = this.deps
    const token = await client.getToken(userName, password)
    const { orders } = await client.findOrders(token, from, clock.now())
    this.keep(userName, new PurchaseIndex(orders, orderedLines()))
  }
}
