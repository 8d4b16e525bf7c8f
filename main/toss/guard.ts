import { MINUTE } from '../../shared/base/time'
import { matchEndpoint } from '../../shared/diagnostics/capabilities'
import { ContractChangedError } from '../../shared/diagnostics/contract-shape'
import { marketplaces } from '../../shared/market/marketplace'
import type { Clock } from '../base/clock'
import { diag } from '../diagnostics/diag'
import { judgeTossResponse, type TossDrift, type TossReply } from './envelope'
import type { TossApi } from './hosts'
import { TossRequestError } from './toss-error'

export interface TossRequest {
  method: string
  host: TossApi
  /** With its query. */
  path: string
}

const DRIFT_LOG_INTERVAL_MS = 5 * MINUTE

/** Reads all answers of Toss, and tells the log when their structure has changed. */
export class TossGuard {
  /** When each change was last logged. */
  readonly #logged = new Map<string, number>()
  readonly #unregistered = new Set<string>()

  constructor(private readonly deps: { clock: Pick<Clock, 'now'> }) {}

  /** Returns what was asked for. Throws a `TossRequestError` when the answer doesn't contain it. */
  payloadOf(request: TossRequest, reply: TossReply, storeId?: string): unknown {
    const { method, path } = request
    const { status } = reply
    const match = matchEndpoint('toss', request)
    const { payload, failure, drift } = judgeTossResponse(reply, match?.endpoint.expect)
    const http = { method, path: tossLogPath(path), status }
    if (match === undefined) this.#noteUnregistered(request, http, storeId)
    else if (drift !== undefined) this.#noteDrift(match.capability, drift, http, storeId)
    else if (failure === undefined) diag.touch('toss', match.capability.name)
    if (failure === undefined) return payload
    const recordedDrift = match !== undefined && drift !== undefined
    const sent = `${method} ${path.split('?')[0]}`
    throw new TossRequestError({ ...failure, status, request: sent, recordedDrift })
  }

  #noteUnregistered({ host }: TossRequest, http: LoggedRequest, storeId?: string) {
    const key = `${http.method} ${host} ${http.path}`
    if (this.#unregistered.has(key)) return
    this.#unregistered.add(key)
    diag.log({
      level: 'warn',
      area: 'toss',
      operation: 'unregistered',
      code: 'UNREGISTERED_ENDPOINT',
      message: `매니페스트에 없는 토스쇼핑 경로: ${key}`,
      cls: 'unknown',
      storeId,
      http,
    })
  }

  /** A change shows in every answer, so log it only now and then. */
  #noteDrift(
    { name, mode }: { name: string; mode: 'enforce' | 'observe' },
    { reason, expected, shape }: TossDrift,
    http: LoggedRequest,
    storeId?: string,
  ) {
    const now = this.deps.clock.now()
    const key = [name, http.method, http.path, http.status, expected].join('|')
    const last = this.#logged.get(key)
    if (mode === 'enforce' || last === undefined || Math.abs(now - last) >= DRIFT_LOG_INTERVAL_MS) {
      this.#logged.set(key, now)
      diag.log({
        level: 'error',
        area: 'toss',
        operation: name,
        code: 'CONTRACT_CHANGED',
        message: `토스쇼핑 응답 구조 변경: ${reason}`,
        cls: 'drift',
        storeId,
        shape,
        expected,
        http,
      })
    }
    if (mode === 'observe') return
    const { status } = http
    throw new ContractChangedError({
      operation: name,
      shape,
      expected,
      status,
      source: marketplaces.toss.name,
    })
  }
}

interface LoggedRequest {
  method: string
  path: string
  status: number
}

/** Without the numbers of orders and products, which would make every path a different one. */
export const tossLogPath = (path: string): string =>
  path.replace(/[?#].*/s, '').replaceAll(/(?<=\/)\d+(?=\/|$)/g, '{id}')
