import type { CDPSession } from 'puppeteer-core'

interface GuardedPage {
  /** True while the application itself loads another address and waits for the result. */
  loading(): boolean
  go(url: string): Promise<void>
  end(): void
}

/**
 * Answers the "Leave this page?" dialog for the person. The browser shows its own dialog unless the answer comes at
 * once. So while the person is still being asked we answer "stay", and repeat the navigation if they decide to leave.
 */
export class UnloadGuard {
  leave: () => boolean | Promise<boolean> = () => true
  /** Resolves with the person's decision while they are being asked. */
  asking: Promise<boolean> | undefined
  #leaving = false
  /** Where the page was about to go; undefined while its window closes. */
  #next: { url: string; sendsForm: boolean } | undefined

  constructor(
    private readonly session: CDPSession,
    private readonly page: GuardedPage,
  ) {
    session.on('Page.frameRequestedNavigation', ({ url, reason }) => {
      this.#next = { url, sendsForm: reason.startsWith('formSubmission') }
    })
    session.on('Page.frameStartedNavigating', ({ url }) => {
      this.#next = { url, sendsForm: this.#next?.url === url && this.#next.sendsForm }
    })
    session.on('Page.frameNavigated', () => {
      this.#next = undefined
      this.#leaving = false
    })
    session.on('Page.javascriptDialogClosed', () => {
      this.#next = undefined
    })
    session.on('Page.javascriptDialogOpening', ({ type }) => {
      if (type === 'beforeunload') this.#answer()
    })
  }

  #answer(): void {
    const next = this.#next
    // Sending a form saves what was typed, so nothing is lost by leaving.
    const decision = this.#leaving || next?.sendsForm ? true : this.#ask()
    if (typeof decision === 'boolean') {
      this.#reply(decision)
      return
    }
    this.#reply(false)
    if (this.asking !== undefined) return
    this.asking = decision
    decision
      .then((leave) => (leave ? this.#makeUp(next?.url) : undefined))
      .catch(() => {})
      .finally(() => {
        this.asking = undefined
      })
  }

  #ask(): boolean | Promise<boolean> {
    try {
      const answer = this.leave()
      return typeof answer === 'boolean' ? answer : answer.catch(() => false)
    } catch {
      return false
    }
  }

  async #makeUp(url: string | undefined): Promise<void> {
    if (url === undefined) {
      this.page.end()
      return
    }
    this.#leaving = true
    if (this.page.loading()) return
    try {
      await this.page.go(url)
    } finally {
      this.#leaving = false
    }
  }

  #reply(accept: boolean): void {
    this.session.send('Page.handleJavaScriptDialog', { accept }).catch(() => {})
  }
}
