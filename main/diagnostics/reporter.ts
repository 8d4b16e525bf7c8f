import { join } from 'node:path'
import { isListOf, isRecord } from '../../shared/base/checks'
import { DAY, MINUTE } from '../../shared/base/time'
import type { DiagLogEntry } from '../../shared/diagnostics/log-record'
import { DEDUPE_MS, REPORTABLE_CLASSES, shouldReport } from '../../shared/diagnostics/report-policy'
import { rejectionFingerprint } from '../../shared/smartstore/center-rejection'
import type { CenterRejection } from '../../shared/smartstore/center-rejection-record'
import { Cleanup } from '../base/cleanup'
import type { Clock } from '../base/clock'
import { keepState, type KeptState, savedMap } from '../base/state-file'
import {
  type DiagnosticReport,
  type IncidentOccurrence,
  incidentFingerprint,
  incidentReport,
  manualReport,
} from './incident-report'
import type { Diagnostics } from './logger'

const OUTBOX_TTL = 3 * DAY
const REMEMBERED = 50
/** The backend would refuse the same report again. */
const PERMANENT_REJECTIONS = new Set<unknown>([400, 413, 422])

interface DiagOutboxEntry {
  at: number
  key: string
  report: DiagnosticReport
}

interface ReporterDeps {
  clock: Clock
  diagnostics: Diagnostics
  send: (report: DiagnosticReport) => Promise<unknown>
  /** Whether the seller lets the application report by itself. */
  enabled: () => boolean
}

/**
 * Tells the maker by itself what has broken: a changed center at once, other failures when they last. Nothing in here
 * writes to the log, because its own failure would then be the next one to report.
 */
export class DiagnosticReporter {
  #outbox: DiagOutboxEntry[] = []
  readonly #incidents = new Map<string, IncidentOccurrence[]>()
  #savedAt = Number.NEGATIVE_INFINITY
  #sending: Promise<void> | undefined
  readonly #keptOutbox: KeptState
  readonly #keptIncidents: KeptState
  readonly #cleanup = new Cleanup()

  constructor(private readonly deps: ReporterDeps) {
    const { clock, diagnostics, enabled } = deps
    this.#keptOutbox = keepState({
      file: join(diagnostics.directory, 'diag-outbox.json'),
      clock,
      parse: outboxIn,
      take: (saved) => {
        this.#outbox = [...saved, ...this.#outbox]
      },
      content: () => this.#outbox,
    })
    this.#keptIncidents = keepState({
      file: join(diagnostics.directory, 'diag-incidents.json'),
      clock,
      parse: (json) => savedMap(json, isListOf(isOccurrence)),
      take: (saved) => {
        for (const [key, times] of saved)
          this.#incidents.set(key, [...times, ...(this.#incidents.get(key) ?? [])])
      },
      content: () => Object.fromEntries(this.#incidents),
    })
    this.#cleanup.add(
      diagnostics.onReport(({ entry, witnessed }) => {
        if (enabled()) void this.auto(entry, witnessed)
      }),
      diagnostics.onRejection(({ entry, rejection }) => {
        if (enabled()) void this.rejected(entry, rejection)
      }),
      diagnostics.subscribe(() => this.#dropHealed()),
    )
    this.#dropHealed()
  }

  stop() {
    this.#cleanup.run()
  }

  /** The report that goes with what the seller writes. */
  readonly preview = (summary = ''): DiagnosticReport => manualReport(this.#source(), summary)

  /** Counts one failure, and reports it when it is time. */
  async auto(entry: DiagLogEntry, witnessed: boolean) {
    const { clock, diagnostics } = this.deps
    const { cls, ts, storeTail, area, operation } = entry
    // Where nothing else works either, our own connection may be the cause.
    if (cls === undefined || !REPORTABLE_CLASSES.includes(cls) || (cls !== 'drift' && !witnessed)) return
    const now = clock.now()
    const isRecent = ({ ts: time }: IncidentOccurrence) => time > now - DAY
    const key = incidentFingerprint(entry)
    const known = (this.#incidents.get(key) ?? []).filter(isRecent)
    const occurrences = [...known, { ts, ...(storeTail && { store: storeTail }) }].slice(-REMEMBERED)
    this.#incidents.set(key, occurrences)
    for (const [other, times] of this.#incidents) if (!times.some(isRecent)) this.#incidents.delete(other)
    const times = occurrences.map((one) => one.ts)
    const isDue = shouldReport(cls, times, now, diagnostics.healthRow(area, operation)?.lastSuccessAt)
    if (isDue || Math.abs(now - this.#savedAt) >= MINUTE) {
      this.#savedAt = now
      this.#keptIncidents.trySave()
    }
    if (isDue) await this.#queue(key, () => incidentReport(this.#source(), entry, occurrences))
  }

  /** Something that a center refused is reported the first time. */
  async rejected(entry: DiagLogEntry, rejection: CenterRejection) {
    const occurrences = [{ ts: entry.ts, ...(entry.storeTail && { store: entry.storeTail }) }]
    const report = () => incidentReport(this.#source(), entry, occurrences, rejection)
    await this.#queue(rejectionFingerprint(rejection), report)
  }

  /** Sends what waits, oldest first. Never rejects. */
  readonly retry = (): Promise<void> => {
    this.#sending ??= this.#sendAll().finally(() => {
      this.#sending = undefined
    })
    return this.#sending
  }

  #source() {
    const { diagnostics } = this.deps
    return { version: diagnostics.version, snapshot: diagnostics.snapshot() }
  }

  async #queue(key: string, report: () => DiagnosticReport) {
    const now = this.deps.clock.now()
    const sentAt = this.deps.diagnostics.sent(key)
    const isSent = sentAt !== undefined && sentAt > now - DEDUPE_MS
    if (isSent || this.#outbox.some((one) => one.key === key && one.at > now - OUTBOX_TTL)) return
    this.#outbox.push({ at: now, key, report: report() })
    this.#keptOutbox.trySave()
    await this.retry()
  }

  async #sendAll() {
    const { clock, diagnostics, send, enabled } = this.deps
    const oldest = clock.now() - OUTBOX_TTL
    this.#outbox = this.#outbox.filter(({ at }) => at > oldest)
    this.#keptOutbox.trySave()
    if (!enabled()) return
    for (let first = this.#outbox[0]; first !== undefined; first = this.#outbox[0]) {
      const entry = first
      try {
        await send(entry.report)
      } catch (error) {
        // Others would fail alike; the next report or the next day tries again.
        if (!isRecord(error) || !PERMANENT_REJECTIONS.has(error.status)) return
      }
      // It may have healed meanwhile.
      if (this.#outbox.includes(entry)) diagnostics.markSent(entry.key)
      this.#outbox = this.#outbox.filter((other) => other !== entry)
      this.#keptOutbox.trySave()
    }
  }

  /** A check that passes again needs nobody any more. */
  #dropHealed() {
    const waiting = this.#outbox.filter(({ report }) => report.entries[0]?.code === 'SELF_CHECK_FAILED')
    if (waiting.length === 0) return
    const { diagnostics } = this.deps
    const { contractChecks } = diagnostics.snapshot()
    const healed = waiting.filter(({ report }) => {
      const { area = '', operation = '' } = report.entries[0] ?? {}
      const passes = contractChecks.some(
        (check) =>
          check.area === area && check.operation === operation && check.ok && check.status !== 'unknown',
      )
      return passes && !diagnostics.selfCheckFailed(area, operation)
    })
    if (healed.length === 0) return
    this.#outbox = this.#outbox.filter((entry) => !healed.includes(entry))
    this.#keptOutbox.trySave()
  }
}

function outboxIn(json: unknown): DiagOutboxEntry[] {
  const isEntry = (one: unknown): one is DiagOutboxEntry =>
    isRecord(one) &&
    typeof one.at === 'number' &&
    typeof one.key === 'string' &&
    isRecord(one.report) &&
    Array.isArray(one.report.entries)
  if (!Array.isArray(json) || !json.every(isEntry)) throw new Error('Not an outbox of reports')
  return json
}

const isOccurrence = (one: unknown): one is IncidentOccurrence => isRecord(one) && typeof one.ts === 'number'
