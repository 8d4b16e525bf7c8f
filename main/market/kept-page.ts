import type { WebPage } from '../../platform/shell'
import type { AccountSlot } from './market-session'

/**
 * One hidden page for several pieces of work, one after another. It opens for the first of them, and anew where it has
 * gone or the store has another account since. Whoever made it ends it.
 */
export class KeptPage {
  #open: { page: WebPage; partition: string } | undefined
  /** Changes with each closing, so that a page that was still opening then does not stay. */
  #closings = 0
  #ended = false

  async open(
    slot: AccountSlot,
    openPage: (slot: AccountSlot) => Promise<WebPage>,
    enter: (page: WebPage) => Promise<void>,
  ): Promise<WebPage> {
    if (this.#open?.partition === slot.partition && !this.#open.page.isDestroyed()) return this.#open.page
    this.close()
    const closings = this.#closings
    const page = await openPage(slot)
    if (this.#ended || closings !== this.#closings) page.destroy()
    else this.#open = { page, partition: slot.partition }
    await enter(page)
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
