import type { WebPage } from '../../../platform/shell'
import type { Clock } from '../../base/clock'
import type { Unsubscribe } from '../../base/events'
import type { AccountSlot } from '../market-session'

interface CenterEntrance {
  enter: (page: WebPage, slot: AccountSlot) => Promise<void>
  canReuse?: (page: WebPage) => boolean | Promise<boolean>
}

/**
 * A hidden page that several pieces of work use, one after another. It opens for the first one, and again when it was
 * closed or the store has moved to another account. Whoever creates a `KeptPage` calls `end`.
 */
export class KeptPage {
  #open: { page: WebPage; partition: string } | undefined
  /** Counts the calls of `close`, so that a page that was still opening at the time is closed too. */
  #closings = 0
  #ended = false

  async open(
    slot: AccountSlot,
    openPage: (slot: AccountSlot) => Promise<WebPage>,
    { enter, canReuse = () => true }: CenterEntrance,
  ): Promise<WebPage> {
    const present = this.#open?.partition === slot.partition ? this.#open.page : undefined
    if (present !== undefined && !present.isDestroyed() && (await canReuse(present))) return present
    this.close()
    const closings = this.#closings
    const page = await openPage(slot)
    if (this.#ended || closings !== this.#closings) page.destroy()
    else this.#open = { page, partition: slot.partition }
    await enter(page, slot)
    return page
  }

  /** The next piece of work gets a new page. */
  close() {
    this.#closings++
    this.#open?.page.destroy()
    this.#open = undefined
  }

  end() {
    this.#ended = true
    this.close()
  }
}

/** Gives work in an account a page, and decides what becomes of the page afterwards. */
export interface PageKeeper {
  use<Result>(slot: AccountSlot, work: (page: KeptPage) => Promise<Result>): Promise<Result>
}

export const freshPages: PageKeeper = {
  async use(_slot, work) {
    const page = new KeptPage()
    try {
      return await work(page)
    } finally {
      page.end()
    }
  },
}

interface AccountPage {
  page: KeptPage
  users: number
  /** Stops the timer that closes it. */
  stay: Unsubscribe
}

/** Keeps one page for each account, until nobody has used it for a while. */
export class AccountPages implements PageKeeper {
  readonly #present = new Map<string, AccountPage>()

  constructor(private readonly deps: { clock: Pick<Clock, 'after'>; idleMs: number }) {}

  async use<Result>({ slotId }: AccountSlot, work: (page: KeptPage) => Promise<Result>): Promise<Result> {
    const own = this.#present.get(slotId) ?? { page: new KeptPage(), users: 0, stay() {} }
    this.#present.set(slotId, own)
    own.stay()
    own.users++
    try {
      return await work(own.page)
    } finally {
      own.users--
      if (own.users === 0) this.#rest(slotId, own)
    }
  }

  /** The next work gets a new page. Work that is using the present one keeps it to the end. */
  close(slotId: string) {
    const present = this.#present.get(slotId)
    this.#present.delete(slotId)
    present?.stay()
    if (present?.users === 0) present.page.end()
  }

  closeAll() {
    for (const slotId of this.#present.keys()) this.close(slotId)
  }

  #rest(slotId: string, own: AccountPage) {
    const { clock, idleMs } = this.deps
    if (this.#present.get(slotId) !== own) own.page.end()
    else own.stay = clock.after(idleMs, () => this.close(slotId), { background: true })
  }
}
