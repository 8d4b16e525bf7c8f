import { HOUR } from '../../../shared/base/time'
import type { LoggedCall } from '../../../stand-ins/server'
import type { Wellness } from '../wellness'
import type { Shop, World } from '../world'
import type { Finding } from './finding'

/** The calls with which each marketplace is asked for new orders. */
const LISTS = /^orderStatus_ForOrderStatus$|\/order\/histories$|\/OrderingLogisticsAction/

/** Whether the application keeps reading the orders of all stores. */
export class ReadingJudge {
  /** For how long all had been well when each store was read last. */
  readonly #read = new Map<Shop, number>()

  constructor(
    private readonly world: World,
    private readonly wellness: Wellness,
  ) {}

  heard({ who, operation, path }: LoggedCall) {
    const name = operation ?? path
    if (!LISTS.test(name)) return
    const login = who.channel ?? who.merchantId ?? who.account
    const shop = this.world.shops.find(({ accountId, account = accountId }) => account === login)
    if (shop) this.#read.set(shop, this.wellness.ms(shop.market))
  }

  *look(): Generator<Finding> {
    for (const shop of this.world.shops) {
      const { title, market } = shop
      if (this.wellness.ms(market) - (this.#read.get(shop) ?? 0) < 2 * HOUR) continue
      const text = `${title} has not been read for two hours`
      yield { judge: 'readings', text, patienceMs: 0, words: ['TROUBLE', 'board:', title] }
    }
  }
}
