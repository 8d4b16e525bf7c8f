import { HOUR } from '../../../shared/base/time'
import type { LoggedCall } from '../../../stand-ins/server'
import type { World } from '../world'
import type { Finding } from './finding'

/** The calls with which each marketplace is asked for new orders. */
const LISTS = /^orderStatus_ForOrderStatus$|\/order\/histories$|\/OrderingLogisticsAction/

/** Whether the application keeps reading the orders of all stores. */
export class ReadingJudge {
  /** For how long all had been well when each store was read last. */
  readonly #read = new Map<string, number>()

  constructor(private readonly world: World) {}

  heard({ who, operation, path }: LoggedCall, wellMs: number) {
    const name = operation ?? path
    const shop = who.channel ?? who.merchantId ?? who.account
    if (shop && LISTS.test(name)) this.#read.set(shop, wellMs)
  }

  *look(wellMs: number): Generator<Finding> {
    for (const { title, accountId, account = accountId } of this.world.shops) {
      if (wellMs - (this.#read.get(account) ?? 0) < 2 * HOUR) continue
      const text = `${title} has not been read for two hours`
      yield { judge: 'readings', text, patienceMs: 0, words: ['TROUBLE', 'board:', title] }
    }
  }
}
