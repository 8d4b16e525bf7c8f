import type { FailureClass } from '../base/failure-class'

/** Pass only fixed texts and codes: no responses, no customer data, no secrets. */
export interface DiagLogInput {
  level: 'info' | 'warn' | 'error'
  area: string
  operation: string
  /** `SUCCESS` marks a success. */
  code: string
  message: string
  storeId?: string
  ref?: string
  http?: { method?: string; path?: string; status?: number }
  shape?: string
  expected?: string
  errorCode?: string
  centerAsset?: string
  durationMs?: number
  cls?: FailureClass
}

export interface DiagLogEntry extends Omit<DiagLogInput, 'storeId'> {
  ts: number
  storeTail?: string
}

export interface HealthRow {
  area: string
  operation: string
  failures24h: number
  lastFailureAt?: number
  lastSuccessAt?: number
  lastCode?: string
  paused?: boolean
  /** Of a pause, and in snapshots only. */
  rest?: {
    /** Then the work is tried again. Missing when that is due. */
    until?: number
    /** It has been tried in vain. */
    isLong: boolean
  }
}

/** `NO_DATA`: pages came instead of data for a while. The next good answer ends that pause. */
export type PauseReason = 'CONTRACT_CHANGED' | 'SELF_CHECK_FAILED' | 'NO_DATA'

/** Whether a text that the application relies on is still in a center's scripts. */
export interface MarkerCheck {
  area: string
  name: string
  ok: boolean
  /** The scripts could not be read, so the result is not known. */
  status?: 'unknown'
  operation?: string
  source?: string
  detail?: string
}

export interface DiagnosticsSnapshot {
  /** Oldest first. */
  entries: DiagLogEntry[]
  health: HealthRow[]
  contractChecks: MarkerCheck[]
  centerAssets: Record<string, string>
  /** By `area.operation`. */
  pauseReasons: Record<string, PauseReason>
}
