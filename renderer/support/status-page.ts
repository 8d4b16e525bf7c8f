/*
 * Shows the health of the automatic work and keeps it current. Each diagnostics snapshot is
 * stored, passed to the banner, and drawn if the page is shown. `drawState` combines it with the
 * stores, orders and inquiries held by the app into a summary, paused cards, rows by store and
 * rows by group. The cards and the details live in elements of their own, outside the part that is
 * replaced at each drawing. Changes in a store login lead back to the same `draw`.
 */
import type { DiagnosticsSnapshot, HealthRow, PauseReason } from '../../shared/diagnostics/log-record'
import {
  DIAGNOSTIC_GROUPS,
  diagnosticGroup,
  diagnosticName,
  diagnosticPauseCopy,
} from '../../shared/diagnostics/operation-names'
import {
  type DiagnosticStatus,
  deriveDiagnosticStatus,
  visibleDiagnosticRows,
} from '../../shared/diagnostics/operation-status'
import { deriveStoreDiagnostics, type StoreDiagnosticRow } from '../../shared/diagnostics/store-diagnostics'
import { type Home, type HomePage, pagePanel } from '../frame/home-parts'
import { settingsSection } from '../frame/settings-section'
import { button, element, mark, type MarkState } from '../ui/elements'
import { follow } from '../ui/follow'
import { keyedList } from '../ui/lists/keyed-list'
import { repaint, tag } from '../ui/repaint'
import { hasFailedCheck, operationOf, problemBanner, resume } from './problem-banner'
import { openErrorReport } from './report-dialog'
import { storeLogins } from './store-logins'
import { supportDetails } from './support-details'

const CHECK_FAILED = '스마트스토어센터 화면 점검에 실패했습니다. 아래 자세히에서 점검 결과를 확인해 주세요.'

/** Whether the automatic work is healthy, on a page of its own and, when it is not, in a banner on every page. */
export function statusPage(home: Home): HomePage {
  const { data, isCurrent, go } = home
  // An empty start, so that the page can be opened before the first snapshot has come.
  let snapshot: DiagnosticsSnapshot = {
    entries: [],
    health: [],
    contractChecks: [],
    centerAssets: {},
    pauseReasons: {},
  }
  const showBanner = problemBanner(home)
  const logins = storeLogins(isCurrent, draw)

  const panel = pagePanel('diagnostics')
  const page = element('div', undefined, 'settings-page status-page')
  const back = button('← 앱 설정', () => go('app-settings'))
  back.className = 'quiet'
  const head = element('div', undefined, 'page-head')
  const summary = element('p')
  summary.role = 'status'
  head.append(
    element('h2', '앱 상태'),
    summary,
    button('오류 신고', () => openErrorReport(home)),
  )
  const cards = element('div')
  /** Kept across redraws: a card may say why its work could not be started again. */
  const showPaused = keyedList<PausedCard>(cards, {
    // One card for each operation. The pause reasons are looked up by the same name.
    key: ({ row }) => operationOf(row),
    // Only the reason goes into the signature, so a new time or failure count in the row does not
    // alter it.
    signature: ({ reason }) => String(reason),
    draw: ({ row, reason }) => pausedCard(home, row, reason),
  })
  const state = element('div')
  const details = supportDetails()
  page.append(back, head, cards, state, details.element)
  panel.append(page)

  let isShown = false
  // Also called by logins and by data changes, at moments when the page may be hidden or outdated,
  // hence the check.
  function draw() {
    if (!isShown || !isCurrent()) return
    // One moment is taken for the whole drawing, so stores and rows are judged against the same
    // time.
    repaint(state, () => drawState(Date.now()))
    details.show(snapshot)
  }

  function drawState(now: number) {
    const { health, pauseReasons } = snapshot
    const stores = deriveStoreDiagnostics(data.stores, data.orders, data.inquiries, now)
    const rows = visibleDiagnosticRows(health, now).map((row) => ({
      row,
      status: deriveDiagnosticStatus(row, now, stores.problems),
    }))
    // Taken from all of the health rows, not from the visible ones, so that a paused operation
    // gets its card in either case.
    const paused = health.filter((row) => row.paused)
    const checkFailed = hasFailedCheck(snapshot)
    // A smartstore row that needs attention already counts for the failed check, which is then not
    // added again.
    const isTold = rows.some(({ row, status }) => row.area === 'smartstore' && status.needsAttention)
    // One store problem, two flagged rows and a failed check make 1 + 2 + 1 = 4. If one of those
    // rows is of smartstore, the check adds nothing and the count is 3.
    const count =
      stores.problemCount +
      rows.filter(({ status }) => status.needsAttention).length +
      (checkFailed && !isTold ? 1 : 0)
    summary.textContent = count > 0 ? `확인이 필요한 항목 ${count}개` : '모두 정상입니다'
    summary.className = count > 0 ? 'warning' : 'muted'

    showPaused(paused.map((row) => ({ row, reason: pauseReasons[operationOf(row)] })))
    // Stricter than `isTold`: only a paused smartstore card takes the place of this warning. A row
    // that merely needs attention leaves it standing.
    const isUntold = checkFailed && !paused.some(({ area }) => area === 'smartstore')
    // The order of the groups is that of the constant, and groups without rows are dropped along
    // with their titles.
    const groups = DIAGNOSTIC_GROUPS.map((title) => ({
      title,
      own: rows.filter(({ row }) => diagnosticGroup(row) === title),
    })).filter(({ own }) => own.length > 0)
    state.replaceChildren(
      ...(isUntold ? [element('p', CHECK_FAILED, 'alert warning')] : []),
      settingsSection(
        '스토어별',
        ...(stores.rows.length > 0
          ? stores.rows.map(drawStore)
          : [element('p', '등록된 스토어의 수집 상태를 확인하면 여기에 표시됩니다.', 'muted')]),
      ),
      ...groups.map(({ title, own }) =>
        settingsSection(
          title,
          ...own.map(({ row, status }) => statusRow(diagnosticName(row), status, status.description)),
        ),
      ),
      ...(rows.length > 0 ? [] : [element('p', '기능을 사용하면 상태가 여기에 표시됩니다.', 'muted')]),
    )
  }

  // Builds on `statusRow` and then adds to it, so the class name looked up below has to match the
  // one given there.
  function drawStore({ storeId, title, actions, ...status }: StoreDiagnosticRow) {
    const made = statusRow(title, status, status.description)
    const notice = logins.noticeOf(storeId)
    if (notice) made.querySelector('.description')?.append(element('p', notice, 'error'))
    for (const action of actions) {
      const isLogin = action === 'login'
      const press = isLogin
        ? button('로그인', () => logins.logIn(storeId, title))
        : button('스토어 설정', () => go('stores', { storeId }))
      // Several stores have buttons with the same words, so the label for screen readers names the
      // store as well.
      press.ariaLabel = `${title} ${press.textContent}`
      // Only the login is blocked while it runs. The way to the store settings stays open.
      press.disabled = isLogin && logins.isRunning(storeId)
      made.append(tag(press, `${action}:${storeId}`))
    }
    return made
  }

  const end = follow({
    listen: kovela.diagnostics.onUpdated,
    read: kovela.diagnostics.get,
    take(next) {
      snapshot = next
      // Comes before `draw` and does not depend on it, because the banner is needed while this
      // page is hidden.
      showBanner(next)
      draw()
    },
  })
  return {
    id: 'diagnostics',
    panel,
    // The flag has to be set first, or `draw` would return at once. It then shows the latest
    // snapshot, including one that came while the page was hidden.
    open() {
      isShown = true
      draw()
    },
    leave: () => (isShown = false),
    stores: draw,
    orders: draw,
    inquiries: draw,
    end,
  }
}

/**
 * Borrows the marks made for login states, so the names on the right tell the look and not the
 * meaning. A paused row, for instance, has nothing to do with a wrong account.
 */
const marks: Record<DiagnosticStatus['tone'], MarkState> = {
  ok: 'logged-in',
  error: 'error',
  idle: 'unknown',
  paused: 'wrong-account',
}

/** One line: what it is, how it is, and what that means. */
function statusRow(
  name: string,
  { label, tone }: Pick<DiagnosticStatus, 'label' | 'tone'>,
  text: string,
): HTMLElement {
  const row = element('div', undefined, 'status-row in-row')
  row.dataset.tone = tone
  const description = element('div', undefined, 'description muted')
  description.append(element('p', text))
  row.append(mark(marks[tone]), element('strong', name), element('span', label, 'state'), description)
  return row
}

interface PausedCard {
  row: HealthRow
  reason?: PauseReason
}

/**
 * The row and the reason are fixed when the card is made. Its texts follow a change only if the
 * card is drawn again.
 */
function pausedCard(home: Home, row: HealthRow, reason?: PauseReason) {
  const copy = diagnosticPauseCopy(row, reason)
  const card = element('section', undefined, 'paused-card')
  const buttons = element('div', undefined, 'button-row')
  buttons.append(
    ...resume(row),
    button('오류 신고', () => openErrorReport(home)),
  )
  card.append(
    element('h3', `멈춤 · ${diagnosticName(row)}`),
    element('p', `${copy.source} · ${copy.reason}`),
    element('p', '모든 스토어에 적용', 'muted'),
    element('p', '수동 작업은 계속 사용할 수 있습니다', 'muted'),
    buttons,
  )
  return card
}
