import { hasManual, needsAttention } from '../../shared/notices/attention'
import type { LocalTask, TaskStoreResult } from '../../shared/tasks/task-record'
import { hasSnapshot } from './notice-payload'
import { SAME_AS_OC_RESULT } from './product-sync'
import { SUSPENDED_FOLLOW_UP } from './store-steps'
import { dropSnapshot } from './task-file'
import { isSyncNotice, itemKeyOf, setStoreResult, storeResult } from './task-types'

/*
 * Several notices may be waiting for one product. Each tells how the product is now, so the newest decides, and no older
 * one may bring back what it has changed.
 */

export const SUPERSEDED_RESULT = '최신 알림으로 대체되었습니다'

const createdAt = ({ notification }: LocalTask) => notification.createdAt

/** Closes waiting to-dos for which a newer one waits too. Returns them. Notices to one store are left alone. */
export function supersede(tasks: readonly LocalTask[]): ReadonlySet<LocalTask> {
  const newest = new Map<string, LocalTask>()
  const superseded = new Set<LocalTask>()
  for (const task of tasks) {
    const { state, notification } = task
    const itemKey = state === 'pending' && !notification.storeId && !hasManual(task) && itemKeyOf(task)
    if (!itemKey) continue
    const other = newest.get(itemKey)
    const isNewer = other === undefined || createdAt(task) >= createdAt(other)
    if (isNewer) newest.set(itemKey, task)
    const older = isNewer ? other : task
    if (older !== undefined) superseded.add(older)
  }
  for (const task of superseded) {
    task.state = 'skipped'
    task.result = SUPERSEDED_RESULT
    dropSnapshot(task)
  }
  return superseded
}

/* `about`: all to-dos for the same product. */

/**
 * Whether a notice about sold-out options must be carried out like one about the whole product: an older change was
 * never applied, because this notice took its place or because it failed.
 */
export function replacesSync(task: LocalTask, about: readonly LocalTask[]): boolean {
  if (task.notification.type !== 'option.soldout' || !hasSnapshot(task.notification)) return false
  return about.some(
    (other) =>
      other !== task &&
      createdAt(other) <= createdAt(task) &&
      isSyncNotice(other.notification) &&
      (other.state === 'failed' || other.result === SUPERSEDED_RESULT),
  )
}

/** Whether the store has what the notice tells. */
const isSettled = (entry: TaskStoreResult | undefined): boolean =>
  entry?.state === 'done' || (entry?.state === 'skipped' && entry.result === SAME_AS_OC_RESULT)

/** Whether a newer notice about the product was carried out in this store already. */
export const isOvertaken = (task: LocalTask, storeId: string, about: readonly LocalTask[]): boolean =>
  about.some((other) => {
    const entry = storeResult(other, storeId)
    return createdAt(other) > createdAt(task) && (isSettled(entry) || entry?.state === 'manual')
  })

const time = new Intl.DateTimeFormat('ko-KR', {
  month: '2-digit',
  day: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
  hourCycle: 'h23',
})

/**
 * Closes older to-dos that wait for a person, now that the product is as the supplier has it. `storeIds` are the stores
 * that the to-do was for.
 */
export function resolveOlder(task: LocalTask, storeIds: readonly string[], about: readonly LocalTask[]) {
  const resolved = storeIds.filter((storeId) => isSettled(storeResult(task, storeId)))
  if (resolved.length === 0) return
  const note = `이후 알림(${time.format(createdAt(task))})으로 자동 처리되어 닫았습니다`
  for (const older of about) {
    if (createdAt(older) >= createdAt(task) || !needsAttention(older)) continue
    const { storeId } = older.notification
    const open = (storeId ? [storeId] : storeIds).filter((id) => isOpenIn(older, id))
    // Only a person can start a stopped sale again.
    const isStopped = [older, ...open.map((id) => storeResult(older, id))].some((one) =>
      one?.result?.includes(SUSPENDED_FOLLOW_UP),
    )
    if (open.length === 0 || isStopped || !open.every((id) => resolved.includes(id))) continue
    settle(older, open, note)
  }
}

function isOpenIn(task: LocalTask, storeId: string): boolean {
  const { state, notification } = task
  const entry = storeResult(task, storeId)
  if (entry) return entry.state === 'manual' || (state === 'failed' && entry.state === 'pending')
  return state === 'failed' || (state === 'manual' && notification.storeId === storeId)
}

function settle(task: LocalTask, storeIds: readonly string[], note: string) {
  for (const storeId of storeIds) {
    const { result } = storeResult(task, storeId) ?? {}
    setStoreResult(task, storeId, { state: 'done', result: result ? `${result} → ${note}` : note })
  }
  if (Object.values(task.stores ?? {}).some(({ state }) => state === 'manual')) return
  task.state = 'done'
  task.result = `${task.result}\n→ ${note}`
  delete task.retryAt
  dropSnapshot(task)
}
