import type { WebPage } from '../../platform/shell'
import type { AccountSlot } from './market-session'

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
    enter: (page: WebPage, slot: AccountSlot) => Promise<void>,
  ): Promise<WebPage> {
    if (this.#open?.partition === slot.partition && !this.#open.page.isDestroyed()) return this.#open.page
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
