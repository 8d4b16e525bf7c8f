import { pathToFileURL } from 'node:url'
import type { BrowserProcess } from '../chromium/parts'
import type { NoticeService } from '../shell'
import type { ServicePage } from './service-page'

/** After this time clicks on a notice that is still in the system's list have no effect. */
const WATCHED_MS = 60 * 60_000

type Notice = Parameters<NoticeService['show']>[0]

/** Shows notices through the browser, which supports those of every system and reports clicks on them. */
export class Notices implements NoticeService {
  readonly #standing = new Map<number, { notice: Notice; timer: NodeJS.Timeout }>()
  #last = 0

  constructor(
    private readonly deps: { browser: BrowserProcess; page: ServicePage; icon: string | undefined },
  ) {
    deps.browser.onDied(() => {
      for (const id of this.#standing.keys()) this.#end(id)
    })
    deps.page.onTold((id, event) => {
      if (event === 'click') this.#standing.get(id)?.notice.onClick?.()
      else this.#end(id)
    })
  }

  available(): boolean {
    return true
  }

  show(notice: Notice): { close(): void } {
    this.#last += 1
    const id = this.#last
    const timer = setTimeout(() => this.#end(id), WATCHED_MS)
    timer.unref()
    this.#standing.set(id, { notice, timer })
    const icon = this.deps.icon && pathToFileURL(this.deps.icon).href
    const page = this.deps.page.hold()
    const shown = page.then((held) =>
      held.evaluate(
        `(${SHOW})(${id}, ${JSON.stringify(notice.title)}, ${JSON.stringify({ body: notice.body, icon })})`,
      ),
    )
    shown.catch(() => this.#end(id))
    const close = async () => {
      await shown
      await (await page).evaluate(`notices.get(${id})?.close()`)
    }
    return {
      close: () => {
        if (this.#standing.has(id)) close().catch(() => this.#end(id))
      },
    }
  }

  #end(id: number) {
    const standing = this.#standing.get(id)
    if (!standing) return
    this.#standing.delete(id)
    clearTimeout(standing.timer)
    this.deps.page.release()
    standing.notice.onClosed?.()
  }
}

const SHOW = `(id, title, options) => {
  const notice = new Notification(title, options)
  globalThis.notices ??= new Map()
  notices.set(id, notice)
  notice.onclick = () => tell(id, 'click')
  notice.onclose = notice.onerror = () => {
    notices.delete(id)
    tell(id, 'closed')
  }
}`
