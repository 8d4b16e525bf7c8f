import { recordOf } from '../../../shared/base/checks'
import { PRODUCT_STATUSES } from '../../../shared/products/center/product-status'
import { firstText, recordsIn } from '../../../shared/smartstore/center-values'
import { PRODUCT_SEARCH, productListHeaders, searchBody } from '../../../shared/smartstore/product-search'
import type { AccountSlot } from '../../market/market-session'
import { isGood, jsonOf } from '../accounts/channels'
import type { NaverAccounts } from '../accounts/naver-accounts'
import { CENTER } from '../hosts'

interface SharedSessionDeps {
  /** The account id of the store for which the center was opened. */
  chosen: string | undefined
  /** The account id of the store for which the session works now, as far as the center tells. */
  worksFor: () => Promise<string | undefined>
  /** Lets the session work for the store of this account id. */
  choose: (accountId: string | undefined) => Promise<void>
  /** Changes when the account gets a new session, which works for the account's first store. */
  renewals: () => number
}

/**
 * The session of an account whose center a person has open. It works for one store at a time, also for what they do there.
 * Hidden work borrows it, and gives it back for the store that the center shows: the one for which it was opened, or that
 * the person has chosen in the center's own list since.
 */
export class SharedSession {
  #chosen: string | undefined
  #renewals: number
  /** The stores for which the session may work now without the person having chosen them. */
  readonly #borrowed = new Set<string | undefined>()
  #reloaded = false

  constructor(private readonly deps: SharedSessionDeps) {
    this.#chosen = deps.chosen
    this.#renewals = deps.renewals()
  }

  worksFor(): Promise<string | undefined> {
    return this.deps.worksFor()
  }

  /** Call it when the open center has loaded anew: from then on it shows the store for which the session works just now. */
  reloaded() {
    this.#reloaded = true
  }

  /** `choose` lets the session work for the store of this account id. */
  async borrow(accountId: string | undefined, choose: () => Promise<void>) {
    await this.#learn()
    this.#borrowed.add(accountId)
    await choose()
    this.#reloaded = false
    this.#borrowed.clear()
    if (accountId !== this.#chosen) this.#borrowed.add(accountId)
  }

  /** Call it when the work has ended. After a failure the next work in the account tries it again. */
  async giveBack() {
    const { choose, renewals } = this.deps
    if (this.#borrowed.size === 0 && renewals() === this.#renewals) return
    await this.#learn()
    if (this.#borrowed.size === 0) return
    await choose(this.#chosen)
    this.#borrowed.clear()
  }

  /** Finds out whether the open center shows another store by now. */
  async #learn() {
    const renewals = this.deps.renewals()
    const now = await this.worksFor()
    if (renewals !== this.#renewals) this.#borrowed.add(now)
    this.#renewals = renewals
    const isShown = this.#reloaded || now === this.#chosen || !this.#borrowed.has(now)
    this.#reloaded = false
    if (now === undefined || !isShown) return
    this.#chosen = now
    this.#borrowed.clear()
  }
}

/**
 * The account id of the store for which the account's session works now, as its list of products names it. Undefined when
 * that does not tell, as for a store without products: nothing may fail because of it.
 */
export async function storeOfSession(
  accounts: Pick<NaverAccounts, 'request'>,
  slot: AccountSlot,
): Promise<string | undefined> {
  const newest = searchBody({ productStatusTypes: PRODUCT_STATUSES, page: 0, size: 1 })
  const request = {
    method: 'POST',
    headers: productListHeaders(new URL(CENTER).origin),
    body: JSON.stringify(newest),
  }
  const answer = await accounts.request(slot, PRODUCT_SEARCH, request).catch(() => undefined)
  const { content } = recordOf(answer && isGood(answer) ? jsonOf(answer) : undefined)
  return firstText(recordsIn(content)[0]?.accountId)
}
