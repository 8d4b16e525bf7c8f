import type { DiagnosticsSnapshot } from '../../shared/diagnostics/log-record'
import { diagnosticPauseCopy } from '../../shared/diagnostics/operation-names'
import type { LocalNotice } from '../../shared/notices/notice-record'
import type { Clock } from '../base/clock'
import { reportStray } from '../base/errors'
import type { Diagnostics } from './logger'

/**
 * Entries often come in groups, and each snapshot holds a thousand of them. So those within this time are sent
 * together.
 */
const TOGETHER_MS = 100

interface PublisherDeps {
  clock: Clock
  diagnostics: Pick<Diagnostics, 'snapshot' | 'subscribe'>
  /** Notifies the seller. */
  notice: (notices: LocalNotice[]) => void
  show: (snapshot: DiagnosticsSnapshot) => void
}

/**
 * Sends the log's state to the page, and notifies the seller once of each paused capability. It runs apart from the
 * code that writes the log, so that a failure here cannot reach that code.
 */
export class DiagnosticsPublisher {
  /** The pauses, each with whether it has lasted. */
  #told: ReadonlySet<string> = new Set()
  #cancel: (() => void) | undefined
  readonly #unsubscribe: () => void

  constructor(private readonly deps: PublisherDeps) {
    this.#unsubscribe = deps.diagnostics.subscribe(this.publishDiagnostics)
    // An earlier run may have paused something.
    this.publishDiagnostics()
  }

  /** Publishes in a moment, together with all changes until then. */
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
    const pauses = snapshot.health
      .filter(({ paused }) => paused)
      .map((row) => {
        const key = `${row.area}.${row.operation}`
        const reason = snapshot.pauseReasons[key]
        // One odd answer passes. What is still odd at the next try does not.
        const lasts = reason !== 'NO_DATA' && row.rest?.isLong === true
        return { row, key, reason, lasts, sign: `${key} ${lasts}` }
      })
    const before = this.#told
    // Remember them first: a notice that fails is logged, and each log entry publishes again. That would never end.
    this.#told = new Set(pauses.map(({ sign }) => sign))
    const notices = pauses
      .filter(({ sign }) => !before.has(sign))
      .map(({ row, key, reason, lasts }): LocalNotice => {
        const { lastFailureAt = 0 } = row
        return {
          // With the time of the failure, so that the seller gets a new notice if it is paused again.
          notificationId: `diagnostics:${key}:${lastFailureAt}`,
          createdAt: lastFailureAt || clock.now(),
          handler: 'human',
          type: 'diagnostics',
          title: lasts ? '자동 처리 중지 · 진단 확인 필요' : '자동 처리 일시 중지',
          body: diagnosticPauseCopy(row, reason).banner,
        }
      })
    if (notices.length > 0) notice(notices)
  }
}
