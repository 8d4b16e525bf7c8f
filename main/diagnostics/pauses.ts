import { findCapability, isMarket, manifests } from '../../shared/diagnostics/capabilities'
import type { Automation, ContractMarket } from '../../shared/diagnostics/capability'
import type { MarkerCheck, PauseReason } from '../../shared/diagnostics/log-record'
import { DAY, MINUTE } from '../../shared/base/time'
import { sanitize } from './sanitize'
import { type DiagnosticsState, failedLast, keyOf } from './state'

/*
 * Automatic work stops where the other side has changed, until a person has looked, the missing markers are back, or
 * an update of the application may know the new ways.
 */

export type CheckKind = 'assets' | 'markers'

const CENTER_CHECK_MS = DAY
const CENTER_DRIFT_RECHECK_MS = 30 * MINUTE

export const isDriftCode = (code: string | undefined): code is PauseReason =>
  code === 'CONTRACT_CHANGED' || code === 'SELF_CHECK_FAILED'

export function pause(state: DiagnosticsState, key: string, reason: PauseReason) {
  const row = state.health.get(key)
  if (row === undefined) return
  row.paused = true
  // A contract change needs a person; a later failed check must not let it heal by itself.
  if (state.pauseReasons.get(key) !== 'CONTRACT_CHANGED') state.pauseReasons.set(key, reason)
}

export function resume(state: DiagnosticsState, key: string) {
  const row = state.health.get(key)
  if (row !== undefined) row.paused = false
  state.pauseReasons.delete(key)
}

export function blocked(state: DiagnosticsState, market: ContractMarket, automation: Automation): boolean {
  const needed = manifests[market].automations[automation] ?? []
  return needed.some((operation) => state.health.get(keyOf({ area: market, operation }))?.paused === true)
}

/** Early versions paused without a reason. In doubt it is the one that a person has to lift. */
export function findPauseReasons(state: DiagnosticsState, readLog: () => Iterable<unknown>) {
  const unexplained = [...state.health].filter(([key, row]) => row.paused && !state.pauseReasons.has(key))
  if (unexplained.length === 0) return
  const changed = new Set<string>()
  for (const line of readLog()) {
    if (isContractChange(line)) changed.add(keyOf(line))
  }
  for (const [key, { lastCode }] of unexplained) {
    const byCheck = lastCode === 'SELF_CHECK_FAILED' && !changed.has(key)
    state.pauseReasons.set(key, byCheck ? 'SELF_CHECK_FAILED' : 'CONTRACT_CHANGED')
  }
}

const isContractChange = (line: unknown): line is { area: string; operation: string } =>
  typeof line === 'object' &&
  line !== null &&
  'code' in line &&
  line.code === 'CONTRACT_CHANGED' &&
  'area' in line &&
  typeof line.area === 'string' &&
  'operation' in line &&
  typeof line.operation === 'string'

/** A new version may know the other side's new ways: everything gets another chance. */
export function startVersion(state: DiagnosticsState, version: string) {
  if (state.version === version) return
  state.version = version
  for (const [key, row] of state.health) {
    row.paused = false
    // All centers once shared this area.
    if (row.area === 'center') state.health.delete(key)
  }
  state.pauseReasons.clear()
  state.failedChecks.clear()
  state.centerChecked.clear()
  state.contractChecks = []
}

/** Takes the verdicts of one whole self-check. */
export function recordChecks(state: DiagnosticsState, checks: readonly MarkerCheck[]) {
  const before = state.contractChecks
  state.contractChecks = checks.map(storedCheck)
  const healed = new Set<string>()
  for (const { area, operation, name, ok, status } of state.contractChecks) {
    if (operation === undefined) continue
    const key = keyOf({ area, operation })
    const failed = new Set(state.failedChecks.get(key))
    if (before.some((check) => check.area === area && check.name === name && hasFailed(check))) {
      failed.add(name)
    }
    // What could not be read proves nothing, neither way.
    if (status !== 'unknown') {
      if (!ok) failed.add(name)
      else if (failed.delete(name)) healed.add(key)
    }
    state.failedChecks.set(key, [...failed])
  }
  for (const key of healed) {
    if (state.failedChecks.get(key)?.length !== 0) continue
    if (state.pauseReasons.get(key) === 'SELF_CHECK_FAILED') resume(state, key)
    // The next failure is news again.
    state.sent.delete(`${key}:drift:SELF_CHECK_FAILED`)
  }
}

const hasFailed = ({ ok, status }: MarkerCheck) => !ok && status !== 'unknown'

const storedCheck = ({ area, name, ok, status, operation, source, detail }: MarkerCheck): MarkerCheck => ({
  area: sanitize(area, 80),
  name: sanitize(name, 80),
  ok,
  ...(status !== undefined && { status }),
  ...(operation !== undefined && { operation: sanitize(operation, 80) }),
  ...(source !== undefined && { source: sanitize(source, 200) }),
  ...(detail !== undefined && { detail: sanitize(detail, 300) }),
})

/** Whether anything speaks for a change on that side. */
export function drifting(state: DiagnosticsState, area: string): boolean {
  const inRows = [...state.health].some(
    ([key, row]) =>
      row.area === area &&
      (row.paused === true ||
        (isDriftCode(row.lastCode) && failedLast(row) && !state.notFoundStreaks.has(key))),
  )
  return (
    inRows || [...state.failedChecks].some(([key, names]) => key.startsWith(`${area}.`) && names.length > 0)
  )
}

export function centerCheckDue(state: DiagnosticsState, area: string, kind: CheckKind, now: number): boolean {
  const age = now - (state.centerChecked.get(`${area}.${kind}`) ?? 0)
  // A negative age: somebody has set the clock back.
  return age < 0 || age >= (drifting(state, area) ? CENTER_DRIFT_RECHECK_MS : CENTER_CHECK_MS)
}

/** Capabilities that only observe are never paused. */
export const mayPause = (area: string, operation: string) =>
  !isMarket(area) || findCapability(area, operation)?.mode !== 'observe'
