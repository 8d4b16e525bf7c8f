/*
 * Holds the state of the reports page and switches between the list and one report, depending on
 * whether `selected` is set. Requests go over the bridge, their answers change the state, and
 * `draw` builds the page from it. Answers may come late, so after each wait the code checks that
 * they still matter before it uses them. The list is read even while the page is hidden, because
 * the count of new answers is told to the rest of the app. Read marks are kept in local storage
 * and change only while the page is shown.
 */
import {
  type ErrorReportItem,
  type ErrorReportRecord,
  hasNewAdminMessage,
} from '../../shared/notices/error-report'
import type { InboxSnapshot } from '../../shared/notices/notice-record'
import { type Home, type HomePage, pagePanel } from '../frame/home-parts'
import { ask } from '../ui/bridge'
import { element } from '../ui/elements'
import { follow } from '../ui/follow'
import { REPORT_SENT } from '../ui/hooks'
import { repaint } from '../ui/repaint'
import { sentReport } from './sent-report'
import { sentReportList } from './sent-report-list'
import { markSeen, readSeen } from './seen-answers'

/** What the seller has reported to the maker, and what the maker answers. */
export function reportsPage({ data, isCurrent }: Home): HomePage {
  const panel = pagePanel('reports')
  const page = element('div', undefined, 'settings-page')
  panel.append(page)
  let isShown = false
  let seen = readSeen()

  let reports: ErrorReportItem[] = []
  let cursor: string | undefined
  let listProblem = ''
  let loading = false
  /** Counts the reads of the first page: an answer to an older request is dropped. */
  let reading = 0

  let selected: string | undefined
  let record: ErrorReportRecord | undefined
  let recordProblem = ''
  let reply = { text: '', problem: '', sending: false }

  // Compares a report with the time stored for it, so it depends on `seen` being current.
  const isNew = (report: ErrorReportItem) => hasNewAdminMessage(report, seen[report.reportId])
  const count = () => {
    data.newReports = reports.filter(isNew).length
    data.tell()
  }

  async function refresh() {
    // Taking a new number makes the answers to earlier reads stale, those of `readMore` included.
    const turn = ++reading
    loading = true
    // An open report is read again as well, quietly, so its text stays on screen meanwhile.
    if (selected !== undefined && isShown) void load(selected, true)
    const answer = await ask(kovela.errorReports.list())
    if (!isCurrent() || turn !== reading) return
    loading = false
    if (answer.ok) {
      reports = answer.data.items
      takePage(answer.data)
    } else listProblem = answer.error.message
    draw()
  }

  async function readMore() {
    if (cursor === undefined || loading) return
    // Takes the present number without raising it. A refresh that starts during the wait then
    // wins, and this page is dropped, since its cursor belongs to the old list.
    const turn = reading
    loading = true
    draw()
    const answer = await ask(kovela.errorReports.list(cursor))
    if (!isCurrent() || turn !== reading) return
    loading = false
    if (answer.ok) {
      // Pages can overlap when reports arrive between two reads. With A and B listed, an answer of
      // B and C adds only C.
      const known = new Set(reports.map(({ reportId }) => reportId))
      reports = [...reports, ...answer.data.items.filter(({ reportId }) => !known.has(reportId))]
      takePage(answer.data)
    } else listProblem = answer.error.message
    draw()
  }

  function takePage(answer: { cursor?: string | null; hasMore?: boolean }) {
    // A cursor is kept only when more is promised, and its absence is what hides the button for
    // more.
    cursor = answer.hasMore ? (answer.cursor ?? undefined) : undefined
    listProblem = ''
    count()
  }

  /** `quiet` keeps what is shown until the answer has come. */
  async function load(reportId: string, quiet = false) {
    selected = reportId
    if (!quiet) {
      record = undefined
      recordProblem = ''
      draw()
    }
    const answer = await ask(kovela.errorReports.get(reportId))
    // The seller may have gone back or opened another report during the wait.
    if (!isCurrent() || selected !== reportId) return
    if (answer.ok) takeRecord(answer.data)
    else recordProblem = answer.error.message
    draw()
  }

  function takeRecord(next: ErrorReportRecord) {
    record = next
    recordProblem = ''
    // Only a report on screen counts as read, so one that arrives while the page is hidden stays
    // new.
    const marked = isShown ? markSeen(next) : undefined
    if (marked === undefined) return
    seen = marked
    count()
  }

  async function send() {
    const body = reply.text.trim()
    const reportId = selected
    if (reportId === undefined || body === '' || reply.sending) return
    // `openReport` replaces `reply` with a new object. Holding on to this one keeps a late answer
    // from changing the draft of another report.
    const sent = reply
    Object.assign(sent, { sending: true, problem: '' })
    draw()
    const answer = await ask(kovela.errorReports.reply(reportId, body))
    // Done before the check below, so the draft is released even when its answer is no longer
    // wanted.
    sent.sending = false
    if (!isCurrent() || selected !== reportId) return
    if (answer.ok) {
      sent.text = ''
      takeRecord(answer.data)
    } else {
      sent.problem = answer.error.message
      // The maker may have closed the report meanwhile.
      if (answer.error.code !== 'NETWORK') void load(reportId, true)
    }
    draw()
  }

  function toList() {
    // Cleared before `refresh`, which would otherwise read the open report again. `refresh` sets
    // `loading` before its first wait, so the `draw` after it already shows the loading state.
    selected = record = undefined
    void refresh()
    draw()
  }

  function openReport(reportId: string) {
    reply = { text: '', problem: '', sending: false }
    void load(reportId)
  }

  function draw() {
    if (!isShown || !isCurrent()) return
    repaint(page, () =>
      page.replaceChildren(
        ...(selected === undefined
          ? sentReportList({
              reports,
              isNew,
              loading,
              problem: listProblem,
              refresh: () => {
                void refresh()
                draw()
              },
              open: openReport,
              more: cursor === undefined ? undefined : readMore,
            })
          : sentReport({ record, problem: recordProblem, reply, back: toList, send })),
      ),
    )
  }

  // Notices about reports that were met before. The first inbox only sets the base, as the page
  // reads the list on its own at the start. If a is known and the inbox holds a and b, then b
  // causes a refresh.
  let known: Set<string> | undefined
  const endNotices = follow({
    listen: kovela.notifications.onUpdated,
    read: kovela.notifications.get,
    take(inbox) {
      const ids = reportNotices(inbox)
      const isFirst = known === undefined
      const hasNews = ids.some((id) => !known?.has(id))
      known = new Set([...(known ?? []), ...ids])
      if (hasNews && !isFirst) void refresh()
    },
  })
  const onSent = () => void refresh()
  addEventListener(REPORT_SENT, onSent)
  void refresh()
  return {
    id: 'reports',
    panel,
    open() {
      isShown = true
      toList()
    },
    leave: () => (isShown = false),
    // Both subscriptions outlive the panel unless they are ended here.
    end() {
      endNotices()
      removeEventListener(REPORT_SENT, onSent)
    },
  }
}

const reportNotices = ({ notifications }: InboxSnapshot) =>
  notifications.filter(({ type }) => type === 'error-report').map(({ notificationId }) => notificationId)
