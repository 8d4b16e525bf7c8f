import type { DiagnosticsSnapshot, HealthRow } from '../../shared/diagnostics/log-record'
import type { LocalNotice } from '../../shared/notices/notice-record'
import type { Clock } from '../base/clock'
import { reportStray } from '../base/errors'
import type { Diagnostics } from './logger'

/** Entries often come in groups, and each snapshot carries a thousand of them. */
const TOGETHER_MS = 100

interface PublisherDeps {
  clock: Clock
  diagnostics: Pick<Diagnostics, 'snapshot' | 'subscribe'>
  /** Tells the seller. */
  notice: (notices: LocalNotice[]) => void
  show: (snapshot: DiagnosticsSnapshot) => void
}

/**
 * Shows the page what the log has found, and tells the seller once about each capability that waits for a person. It
 * works apart from whoever writes the log, so no failure here reaches them.
 */
export class DiagnosticsPublisher {
  #paused: ReadonlySet<string> = new Set()
  #cancel: (() => void) | undefined
  readonly #unsubscribe: () => void

  constructor(private readonly deps: PublisherDeps) {
    this.#unsubscribe = deps.diagnostics.subscribe(this.publishDiagnostics)
    // What an earlier run has paused.
    this.publishDiagnostics()
  }

  /** Within a moment, together with what changes until then. */
  readonly publishDiagnostics = () => {
    this.#cancel ??= this.deps.clock.after(TOGETHER_MS, () => {
      this.#cancel = undefined
      try {
        this.#publish()
      } catch (error) {
        reportStray(error)
      }
    })
  }

  stop() {
    this.#unsubscribe()
    this.#cancel?.()
  }

  #publish() {
    const { clock, diagnostics, notice, show } = this.deps
    const snapshot = diagnostics.snapshot()
    show(snapshot)
    const rows = new Map(
      snapshot.health.filter(({ paused }) => paused).map((row) => [`${row.area}.${row.operation}`, row]),
    )
    const before = this.#paused
    // Noted first: a notice that fails is logged, which publishes again: it would fail for ever.
    this.#paused = new Set(rows.keys())
    const notices = [...rows]
      .filter(([key]) => !before.has(key))
      .map(([key, row]) => noticeOf(key, row, clock.now()))
    if (notices.length > 0) notice(notices)
  }
}

const noticeOf = (key: string, { lastFailureAt }: HealthRow, now: number): LocalNotice => ({
  // Paused again later, it is news again.
  notificationId: `diagnostics:${key}:${lastFailureAt ?? 0}`,
  createdAt: lastFailureAt ?? now,
  handler: 'human',
  type: 'diagnostics',
  title: '자동 처리 중지 · 진단 확인 필요',
  body: `${key} · 화면 변경을 감지해 자동 처리를 멈추었습니다.`,
})
