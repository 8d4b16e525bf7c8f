import { isIntegerBetween, isRecord } from '../../../shared/base/checks'
import { DAY } from '../../../shared/base/time'
import { classifyProductCode } from '../../../shared/ownerclan/product-code'
import type { Clock } from '../../base/clock'
import { messageOf } from '../../base/errors'
import { moveAside, readState, stateFileOf, writeState } from '../../base/state-file'
import { diag } from '../../diagnostics/diag'

/** The application may be closed, or its store logged out, over a long weekend. */
const LIFE_MS = 7 * DAY
const MOST_TRIES = 3

const states = ['pending', 'preparing', 'ready', 'failed'] as const

interface QueuedCode {
  productId: string
  /** For whoever looks into the file. Each run finds out by itself what a code needs. */
  state: (typeof states)[number]
  tries: number
  /** When it was last asked for by a person. */
  createdAt: number
  lastError?: string
}

interface CodeQueueDeps {
  folder: string
  clock: Pick<Clock, 'now'>
}

/**
 * The supplier's codes that are still to be registered in a store. Each has three tries within a week. Every change is
 * on the disk when its function returns.
 */
export class CodeQueue {
  readonly #codes: Map<string, QueuedCode>
  /** Each try counts once in a run, however often the code is touched. */
  readonly #attempted = new Set<string>()
  readonly #file: string

  /** Throws when the file cannot be read now. */
  constructor(
    private readonly deps: CodeQueueDeps,
    private readonly storeId: string,
  ) {
    this.#file = stateFileOf(deps.folder, storeId)
    const reading = readState(this.#file, codesIn)
    if (reading.state === 'unreadable') throw reading.error
    if (reading.state === 'damaged') {
      moveAside(this.#file, deps.clock.now())
      this.#warn('PREPARE_QUEUE_CORRUPT', '손상된 상품 준비 대기열을 보존했습니다')
    }
    const saved = reading.state === 'read' ? reading.content : []
    const kept = saved.filter((code) => !this.#isOver(code))
    this.#codes = new Map(kept.map((code) => [code.productId, code]))
    if (kept.length < saved.length) this.#save()
  }

  get productIds(): string[] {
    return [...this.#codes.keys()]
  }

  /** With `resume`, codes that are known keep their tries. */
  ask(productIds: readonly string[], resume: boolean) {
    for (const productId of productIds) {
      if (resume && this.#codes.has(productId)) continue
      this.#codes.set(productId, { productId, state: 'pending', tries: 0, createdAt: this.deps.clock.now() })
    }
    this.#save()
  }

  /** Begins a try, or goes on with it. */
  attempt(productIds: readonly string[], state?: QueuedCode['state']) {
    this.#change(productIds, ({ lastError: _solved, ...code }) => {
      const first = !this.#attempted.has(code.productId)
      this.#attempted.add(code.productId)
      return { ...code, state: state ?? code.state, tries: first ? code.tries + 1 : code.tries }
    })
  }

  ready(productIds: readonly string[]) {
    this.#change(productIds, (code) => ({ ...code, state: 'ready' }))
  }

  /** The codes are not to blame: they get their tries back. */
  defer(productIds: readonly string[], lastError: string) {
    this.#change(productIds, (code) => {
      const back = this.#attempted.delete(code.productId) ? 1 : 0
      return { ...code, state: 'pending', tries: code.tries - back, lastError }
    })
  }

  /** The run ended before the codes were done. */
  interrupt(productIds: readonly string[], lastError: string) {
    this.#change(productIds, (code) => {
      const begun = this.#attempted.has(code.productId)
      return { ...code, state: begun ? code.state : 'pending', lastError }
    })
  }

  /** Returns whether the code has another try. */
  fail(productId: string, error: unknown): boolean {
    const tries = this.#codes.get(productId)?.tries ?? MOST_TRIES
    if (tries >= MOST_TRIES) {
      this.#warnAbandoned()
      this.remove([productId])
      return false
    }
    const lastError = messageOf(error, '상품 준비 실패')
    this.#change([productId], (code) => ({ ...code, state: 'failed', lastError }))
    return true
  }

  remove(productIds: readonly string[]) {
    for (const productId of productIds) this.#codes.delete(productId)
    this.#save()
  }

  /** Writes once, because a request may have a thousand codes. */
  #change(productIds: readonly string[], change: (code: QueuedCode) => QueuedCode) {
    for (const productId of productIds) {
      const code = this.#codes.get(productId)
      if (code !== undefined) this.#codes.set(productId, change(code))
    }
    this.#save()
  }

  #save() {
    writeState(this.#file, [...this.#codes.values()])
  }

  #isOver({ createdAt, tries }: QueuedCode): boolean {
    if (this.deps.clock.now() - createdAt >= LIFE_MS) {
      this.#warn('PREPARE_EXPIRED', '상품 준비 요청이 7일 지나 만료되었습니다')
      return true
    }
    if (tries >= MOST_TRIES) this.#warnAbandoned()
    return tries >= MOST_TRIES
  }

  #warnAbandoned() {
    this.#warn('PREPARE_ABANDONED', '상품 준비·등록을 3회 실패하여 재시도를 중단했습니다')
  }

  #warn(code: string, message: string) {
    const { storeId } = this
    diag.log({ level: 'warn', area: 'smartstore', operation: 'product-register', storeId, code, message })
  }
}

function codesIn(json: unknown): QueuedCode[] {
  if (!Array.isArray(json) || !json.every(isQueuedCode)) throw new Error('no list of codes')
  return json
}

function isQueuedCode(value: unknown): value is QueuedCode {
  if (!isRecord(value)) return false
  const { productId, state, tries, createdAt, lastError } = value
  return (
    typeof productId === 'string' &&
    classifyProductCode(productId) === 'ownerclan' &&
    states.some((one) => one === state) &&
    isIntegerBetween(tries, 0, MOST_TRIES) &&
    Number.isFinite(createdAt) &&
    Number(createdAt) > 0 &&
    (lastError === undefined || typeof lastError === 'string')
  )
}
