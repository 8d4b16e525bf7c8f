import { MINUTE } from '../../../shared/base/time'
import type { Shell, WebWindow } from '../../../platform/shell'
import { marketplaces } from '../../../shared/market/marketplace'
import { type ChannelRefusal, switchChannel } from '../../../shared/smartstore/channel-switch'
import { assertNever } from '../../base/assert-never'
import { reportStray } from '../../base/errors'
import { checkContract } from '../../diagnostics/contracts'
import { bringToFront } from '../../market/login/renewal/auto-login'
import { centerFailure } from '../../market/center/center-deadline'
import type { AccountSlot } from '../../market/market-session'
import { loadShown } from '../../market/center/shown-page'
import { governPopups } from '../../market/login/popups'
import { naverPopups } from '../login/center-popups'
import { CHANNELS, isGood, jsonOf } from '../accounts/channels'
import { CENTER, ORDERS_PAGE } from '../hosts'
import type { NaverSessionSlot } from '../accounts/naver-sessions'
import { SmartstoreError } from '../smartstore-error'
import type { NaverAccounts } from '../accounts/naver-accounts'
import { SharedSession, storeOfSession } from './shared-session'

interface CenterPlace {
  storeId: string
  url: string
}

interface CenterWindowsDeps {
  shell: Pick<Shell, 'openWindow' | 'openExternal' | 'dialogs' | 'clipboard'>
  accounts: NaverAccounts
}

/** A person may take this long to decide about leaving a page. */
const LEAVE_LIMIT_MS = 10 * MINUTE

/** Shown until the store can be opened, because other work in the account may take minutes. */
const OPENING = `data:text/html;charset=utf-8,${encodeURIComponent(
  `<!doctype html><title>${marketplaces.naver.center}</title><p>스토어를 여는 중입니다. 이 계정의 다른 작업이 끝나면 열립니다.</p>`,
)}`

/** The windows that show the center to the seller. Each account has one, which shows the store that was opened last. */
export class CenterWindows {
  readonly #windows = new Map<string, WebWindow>()
  /** The store for which each window was opened last. */
  readonly #shown = new WeakMap<WebWindow, { storeId: string; session: SharedSession }>()
  /** The latest opening in each account. The next one waits for it. */
  readonly #openings = new Map<string, Promise<void>>()

  constructor(private readonly deps: CenterWindowsDeps) {}

  /** Shows the store's orders, or the given product page. Copies an order's number to the clipboard. */
  async open(
    storeId: string,
    { url = ORDERS_PAGE, productOrderNo }: { url?: string; productOrderNo?: string } = {},
  ) {
    const { accounts } = this.deps
    if (url !== ORDERS_PAGE && !isProductPage(url)) {
      throw new SmartstoreError('CHANNEL_SWITCH_FAILED', '허용되지 않은 센터 주소입니다.')
    }
    const { state, message } = await accounts.checkStatus(storeId)
    // Whoever is told to log in while the center is away tries in vain.
    if (state === 'error') throw new SmartstoreError('CHANNEL_SWITCH_FAILED', message)
    const slot = accounts.slots.get(storeId)
    if (state !== 'logged-in' || slot === undefined) throw new SmartstoreError()
    const before = this.#openings.get(slot.slotId)?.catch(() => {})
    const opening = Promise.resolve(before).then(() => this.#show(slot, storeId, url, productOrderNo))
    this.#openings.set(slot.slotId, opening)
    try {
      await opening
    } finally {
      if (this.#openings.get(slot.slotId) === opening) this.#openings.delete(slot.slotId)
    }
  }

  /** How hidden work shares the account's session with the open center. Undefined while that is closed. */
  sharedSession({ slotId }: AccountSlot): SharedSession | undefined {
    const window = this.#windows.get(slotId)
    return window && this.#shown.get(window)?.session
  }

  /**
   * Call it when the account has got a new session. That one works for the account's first store, whatever the open center
   * still shows.
   */
  async showAgain(slot: AccountSlot) {
    const session = this.sharedSession(slot)
    if (session !== undefined) await this.deps.accounts.lock.run(slot.slotId, () => session.giveBack())
  }

  close({ slotId }: NaverSessionSlot) {
    this.#windows.get(slotId)?.destroy()
  }

  closeAll() {
    for (const window of this.#windows.values()) window.destroy()
  }

  async #show(slot: NaverSessionSlot, storeId: string, url: string, productOrderNo?: string) {
    const open = this.#windows.get(slot.slotId)
    const shown = open && this.#shown.get(open)
    const before = open && shown !== undefined ? { storeId: shown.storeId, url: open.page.url() } : undefined
    // Leave the open page first: it still shows its old store, but its changes would go to the new one. If the person
    // stays there, nothing changes.
    if (open !== undefined && !(await leavePage(open))) {
      bringToFront(open)
      return
    }
    const window = this.#windowOf(slot)
    let isBack = false
    try {
      // Wait for other work in the account, which would otherwise continue in this store.
      await this.deps.accounts.lock.run(slot.slotId, async () => {
        // The person has closed the window while waiting.
        if (window.isDestroyed()) return
        try {
          await this.#enter(window, slot, { storeId, url })
        } catch (error) {
          // The store that the window showed is still there.
          if (before && window === open) {
            isBack = await this.#enter(window, slot, before).then(
              () => true,
              () => false,
            )
          }
          throw error
        }
        if (productOrderNo) await this.deps.shell.clipboard.writeText(productOrderNo).catch(reportStray)
      })
    } catch (error) {
      if (!isBack) window.destroy()
      throw centerFailure(error)
    }
    bringToFront(window)
  }

  async #enter(window: WebWindow, slot: NaverSessionSlot, { storeId, url }: CenterPlace) {
    const { accounts } = this.deps
    const chosen = accounts.accountIdOf(storeId)
    const session = new SharedSession({
      chosen,
      worksFor: () => storeOfSession(accounts, slot),
      choose: (accountId) => this.#switchChannel(slot, accountId, ORDERS_PAGE),
      renewals: () => accounts.renewals(slot),
    })
    await this.#switchChannel(slot, chosen, url)
    await loadShown(window.page, url)
    this.#shown.set(window, { storeId, session })
  }

  #windowOf({ slotId, partition }: NaverSessionSlot): WebWindow {
    const present = this.#windows.get(slotId)
    if (present !== undefined) return present
    const { shell } = this.deps
    const window = shell.openWindow({
      partition,
      title: marketplaces.naver.center,
      width: 1200,
      height: 900,
      show: false,
    })
    governPopups(window, naverPopups(shell))
    this.#windows.set(slotId, window)
    window.on('closed', () => this.#windows.delete(slotId))
    window.page.onNavigation(({ kind, mainFrame, url }) => {
      const isReloaded = kind === 'navigate' && mainFrame && url.startsWith(CENTER)
      if (isReloaded) this.#shown.get(window)?.session.reloaded()
    })
    return window
  }

  /** Uses the account's session and not the window's page, which doesn't show the center yet. */
  async #switchChannel(slot: AccountSlot, accountId: string | undefined, url: string) {
    const { accounts } = this.deps
    accounts.countOpening(slot)
    const refusal = await switchChannel(
      async (path, request) => {
        const answer = await accounts.request(slot, path, request)
        const json = isGood(answer) ? jsonOf(answer) : undefined
        if (path === CHANNELS && isGood(answer)) {
          checkContract(json, 'smartstore', 'account', CHANNELS, answer.status)
        }
        return { status: answer.status, json }
      },
      accountId,
      url,
    )
    if (refusal !== undefined) throw errorOf(refusal)
  }
}

function errorOf({ reason, status }: ChannelRefusal): SmartstoreError {
  switch (reason) {
    case 'no-list': {
      if (status === 401 || status === 403) {
        const message = '스마트스토어 채널을 확인하지 못했습니다. 다시 로그인해 주세요.'
        return new SmartstoreError('LOGIN_REQUIRED', message)
      }
      return new SmartstoreError(
        'CHANNEL_RESPONSE',
        '스마트스토어센터가 응답하지 않습니다. 잠시 후 다시 여세요.',
      )
    }
    case 'no-channel': {
      const message = '이 로그인 계정에서 해당 스토어 채널을 찾지 못했습니다.'
      return new SmartstoreError('CHANNEL_NOT_FOUND', message)
    }
    case 'refused': {
      const message = `스토어 채널 전환에 실패했습니다(HTTP ${status}).`
      return new SmartstoreError('CHANNEL_SWITCH_FAILED', message)
    }
    default:
      return assertNever(reason)
  }
}

const isProductPage = (url: string) =>
  url.startsWith(CENTER) && /^#\/products\/(edit\/\d+|origin-list)$/.test(url.slice(CENTER.length))

/**
 * Returns false when the person stays. Loading another document also makes sure that the next page really loads, even
 * if only the fragment of its address differs.
 */
async function leavePage(window: WebWindow): Promise<boolean> {
  try {
    await window.page.load(OPENING, { timeoutMs: LEAVE_LIMIT_MS })
    return true
  } catch {
    // If the person has closed the window, the store gets a new one.
    return window.isDestroyed()
  }
}
