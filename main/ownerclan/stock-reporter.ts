/*
 * Posts observations to the backend and keeps those that fail in a list that is mirrored in a
 * file. `report` first looks for the same observation among those being sent and those waiting,
 * and posts only when it finds neither. `retry` goes through the waiting rows, drops those older
 * than a day and sends the ones that are due. Both end in `#send`, which decides from the error
 * whether a row waits on or is forgotten. Nothing in here calls `retry`, so a row goes out at the
 * first call after its `nextAt`, not at that moment.
 */
import { isRecord } from '../../shared/base/checks'
import { DAY, MINUTE } from '../../shared/base/time'
import type { OwnerclanOptionAttribute } from '../../shared/ownerclan/purchase-record'
import type { Clock } from '../base/clock'
import { keepState, type KeptState, type StateFile } from '../base/state-file'
import { classifyError } from '../diagnostics/classify'
import { diag } from '../diagnostics/diag'

/** Something was seen to be sold out. Holds nothing about the order or its buyer. */
export interface StockObservation {
  itemKey: string
  observed: 'soldout' | 'option-soldout'
  source: string
  storeId?: string
  options?: { attributes: OwnerclanOptionAttribute[] }[]
  evidence?: { code?: string; message?: string }
}

/** `pending`: it will be sent later. `rejected`: the backend does not want it. */
export type StockReportStatus = 'reported' | 'pending' | 'rejected'

interface WaitingReport extends StockObservation {
  /** When it failed first. */
  at: number
  /**
   * Counts failed sends, so a saved row has at least 1.
   */
  attempts: number
  nextAt: number
}

interface StockReporterDeps {
  /** `stock-outbox.json` */
  file: StateFile
  clock: Pick<Clock, 'now' | 'after'>
  post: (observation: StockObservation) => Promise<unknown>
}

/** Tells the backend what is sold out at the supplier. Reports that cannot be sent wait for up to a day. */
export class StockReporter {
  /**
   * The array is replaced, but rows are changed in place and recognised by object identity.
   * Copying a row would break `#forget` and the check in `#retry`.
   */
  #waiting: WaitingReport[] = []
  /**
   * Reports on their way for the first time, by `identityOf`.
   */
  readonly #sending = new Map<string, Promise<StockReportStatus>>()
  #retrying: Promise<void> | undefined
  readonly #kept: KeptState

  constructor(private readonly deps: StockReporterDeps) {
    this.#kept = keepState({
      ...deps,
      parse: reportsIn,
      // Puts the saved rows before those that are already waiting and keeps both.
      take: (saved) => this.#waiting.unshift(...saved),
      content: () => this.#waiting,
      forget: () => {
        this.#waiting = []
      },
    })
  }

  /**
   * An arrow property, so it can be handed over as a plain function without losing `this`.
   */
  readonly report = async (observation: StockObservation): Promise<StockReportStatus> => {
    const report = normalized(observation)
    const identity = identityOf(report)
    // There is no `await` between this lookup and the `set` below, so two calls in a row cannot
    // both post.
    const sending = this.#sending.get(identity)
    if (sending !== undefined) return sending
    // A row past its day no longer holds back a new report, although `retry` has not dropped it
    // yet.
    const since = this.deps.clock.now() - DAY
    if (this.#waiting.some((row) => row.at > since && identityOf(row) === identity)) return 'pending'
    // `finally` runs its callback later, after the `set` below. Once settled, the same report may
    // be posted again.
    const sent = this.#send(report).finally(() => this.#sending.delete(identity))
    this.#sending.set(identity, sent)
    return sent
  }

  /** Sends what is due again. */
  readonly retry = (): Promise<void> => {
    // Calls during a run share it. Two runs side by side would send the same rows twice.
    this.#retrying ??= this.#retry().finally(() => {
      this.#retrying = undefined
    })
    return this.#retrying
  }

  async #retry() {
    const now = this.deps.clock.now()
    const fresh = this.#waiting.filter(({ at }) => at > now - DAY)
    if (fresh.length < this.#waiting.length) {
      this.#waiting = fresh
      warn('24시간이 지난 품절 보고를 폐기했습니다')
      this.#kept.trySave()
    }
    for (const row of fresh) {
      // Another seller may have signed in meanwhile, whose stores these are not.
      if (row.nextAt <= now && this.#waiting.includes(row)) await this.#send(normalized(row), row)
    }
  }

  /**
   * `row` is given when a waiting report is sent again. A failed post comes back as a status, not
   * as an exception.
   */
  async #send(report: StockObservation, row?: WaitingReport): Promise<StockReportStatus> {
    const entry = { area: 'kovela', operation: 'stock-report', storeId: report.storeId } as const
    try {
      await this.deps.post(report)
    } catch (error) {
      const cls = classifyError(error)
      diag.log({ ...entry, level: 'warn', code: 'REPORT_FAILED', message: '품절 보고 전송 실패', cls })
      if (!isRefused(error)) {
        // A row that has left the list meanwhile gets its new time but is not put back.
        this.#wait(row ?? this.#added(report))
        return 'pending'
      }
      this.#forget(row)
      warn('품절 보고가 서버에서 거절되었습니다')
      return 'rejected'
    }
    diag.log({ ...entry, level: 'info', code: 'SUCCESS', message: '품절 보고 완료' })
    this.#forget(row)
    return 'reported'
  }

  #added(report: StockObservation): WaitingReport {
    // `#wait` fills in `attempts` and `nextAt` right after this and saves the list.
    const row = { ...report, at: this.deps.clock.now(), attempts: 0, nextAt: 0 }
    this.#waiting.push(row)
    return row
  }

  #wait(row: WaitingReport) {
    row.attempts++
    // The waits are 5, 10, 20, 40 and then 60 minutes. The fifth would be 5 * 16 = 80, which the
    // outer limit cuts, and the inner one stops the power from growing.
    row.nextAt = this.deps.clock.now() + Math.min(60, 5 * 2 ** Math.min(row.attempts - 1, 4)) * MINUTE
    this.#kept.trySave()
  }

  #forget(row: WaitingReport | undefined) {
    if (row === undefined) return
    this.#waiting = this.#waiting.filter((other) => other !== row)
    this.#kept.trySave()
  }
}

/** The backend has understood the report and does not take it. 401 and 404 pass with a login or an update. */
function isRefused(error: unknown): boolean {
  // 422 is refused, while 503, 0 and an error without a numeric status wait for another try.
  const status = isRecord(error) ? error.status : undefined
  return typeof status === 'number' && status !== 0 && status < 500 && ![401, 404, 408, 429].includes(status)
}

const spaced = (text: string) => text.trim().replaceAll(/\s+/g, ' ')
const byText = (one: string, other: string) => one.localeCompare(other)

/** However the options are arranged, the same report looks the same. */
function normalized(observation: StockObservation): StockObservation {
  const { itemKey, observed, source, storeId, options, evidence } = observation
  const code = evidence?.code?.slice(0, 100)
  const message = evidence?.message?.slice(0, 300)
  return {
    itemKey,
    observed,
    source,
    ...(storeId && { storeId }),
    ...(options && {
      options: options
        .map(({ attributes }) => ({
          attributes: attributes
            .map(({ name, value }) => ({ name: spaced(name), value: spaced(value) }))
            .toSorted((a, b) => byText(a.name, b.name) || byText(a.value, b.value)),
        }))
        .toSorted((a, b) => byText(JSON.stringify(a), JSON.stringify(b))),
    }),
    ...((code || message) && { evidence: { ...(code && { code }), ...(message && { message }) } }),
  }
}

const identityOf = (report: StockObservation) => {
  // The evidence does not count, so the same finding with another code is not sent beside the
  // first. Store and source do count. The extra fields of a waiting row fall away here, so rows
  // and new reports can be compared.
  const { evidence: _, ...same } = normalized(report)
  return JSON.stringify(same)
}

/**
 * One bad row makes the whole list fail instead of being skipped.
 */
function reportsIn(json: unknown): WaitingReport[] {
  if (!Array.isArray(json)) throw new Error('not a list')
  return json.map((row: unknown) => {
    if (!isReport(row)) throw new Error('not a report')
    const { at, attempts, nextAt } = row
    return { ...normalized(row), at, attempts, nextAt }
  })
}

const isReport = (row: unknown): row is WaitingReport =>
  isRecord(row) &&
  typeof row.itemKey === 'string' &&
  typeof row.source === 'string' &&
  (row.observed === 'soldout' || row.observed === 'option-soldout') &&
  [row.at, row.attempts, row.nextAt].every((number) => typeof number === 'number') &&
  (row.options === undefined || (Array.isArray(row.options) && row.options.every(isOption)))

const isOption = (option: unknown): boolean =>
  isRecord(option) &&
  Array.isArray(option.attributes) &&
  option.attributes.every(
    (attribute) =>
      isRecord(attribute) && typeof attribute.name === 'string' && typeof attribute.value === 'string',
  )

const warn = (message: string) =>
  diag.log({ level: 'warn', area: 'kovela', operation: 'stock-report', code: 'REPORT_WARNING', message })
