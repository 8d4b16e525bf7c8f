import { matchEndpoint } from '../../../shared/diagnostics/capabilities'
import type { CapabilityEndpoint } from '../../../shared/diagnostics/capability'
import { ContractChangedError } from '../../../shared/diagnostics/contract-shape'
import { type MarketArea, marketplacesByArea } from '../../../shared/market/marketplace'
import { MINUTE } from '../../../shared/base/time'
import type { Clock } from '../../base/clock'
import { diag } from '../../diagnostics/diag'
import type { RawAnswer, Verdict } from './center-answer'

export interface GuardedRequest {
  method: string
  /** The host's short name in the manifest. */
  host: string
  /** May include a query. */
  path: string
}

interface AnswerGuardDeps {
  clock: Pick<Clock, 'now'>
  market: Exclude<MarketArea, 'smartstore'>
  /** The marketplace's own rules. Without an endpoint the manifest doesn't know the request. */
  judge: (endpoint: CapabilityEndpoint | undefined, answer: RawAnswer) => Verdict
  /** A clue from a page that came instead of data. */
  hint?: (text: string) => string
  match?: typeof matchEndpoint
}

const DRIFT_LOG_INTERVAL_MS = 5 * MINUTE

/**
 * Judges every answer of a seller center by its manifest, and tells the log what works and what has changed. It lets
 * the caller decide what to do about a failure, except where the manifest says `enforce`.
 */
export class AnswerGuard {
  /** When each change was logged last. */
  readonly #changes = new Map<string, number>()
  readonly #unregistered = new Set<string>()

  constructor(private readonly deps: AnswerGuardDeps) {}

  check(request: GuardedRequest, answer: RawAnswer, storeId?: string): Verdict {
    const { market, judge, match = matchEndpoint } = this.deps
    const { name } = marketplacesByArea[market]
    const found = match(market, request)
    const verdict = judge(found?.endpoint, answer)
    const http = { method: request.method, path: loggedPath(request.path), status: answer.status }
    const route = `${http.method} ${http.path}`
    if (found === undefined) {
      this.#logUnregistered(`${http.method} ${request.host} ${http.path}`, { storeId, http })
      return verdict
    }
    const { name: operation, mode } = found.capability
    if (verdict.kind !== 'failure') {
      diag.touch(market, operation, http)
      return verdict
    }
    if (verdict.cls !== 'drift') return verdict
    const { reason, expected, shape } = verdict
    const key = [operation, route, answer.status, expected].join('|')
    if (this.#isNews(key) || mode === 'enforce') {
      const clue = answer.parsed === false && typeof answer.data === 'string' && this.deps.hint?.(answer.data)
      const body = clue ? ` · 본문: "${clue}"` : ''
      diag.log({
        level: 'error',
        area: market,
        operation,
        code: 'CONTRACT_CHANGED',
        cls: 'drift',
        message: `${name} 응답 구조 변경: ${reason}${body}`,
        storeId,
        shape,
        expected,
        http,
      })
    }
    if (mode === 'enforce') {
      throw new ContractChangedError({
        operation,
        shape: shape ?? '',
        expected: expected ?? reason,
        status: answer.status,
        source: name,
      })
    }
    return { ...verdict, recorded: true }
  }

  #isNews(key: string): boolean {
    const now = this.deps.clock.now()
    const last = this.#changes.get(key)
    if (last !== undefined && now - last < DRIFT_LOG_INTERVAL_MS) return false
    this.#changes.set(key, now)
    return true
  }

  #logUnregistered(key: string, details: { storeId?: string; http: object }) {
    if (this.#unregistered.has(key)) return
    this.#unregistered.add(key)
    const { market } = this.deps
    diag.log({
      level: 'warn',
      area: market,
      operation: 'unregistered',
      code: 'UNREGISTERED_ENDPOINT',
      cls: 'unknown',
      message: `매니페스트에 없는 ${marketplacesByArea[market].name} 경로: ${key}`,
      ...details,
    })
  }
}

/** The path without its query, and without the numbers of products and orders. */
const loggedPath = (path: string): string =>
  path.replace(/[?#].*$/s, '').replaceAll(/(?<=\/)\d+(?=\/|$)/g, '{id}')
