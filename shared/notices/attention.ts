import type { LocalTask, TaskStoreResult } from '../tasks/task-record'
import type { InboxSnapshot } from './notice-record'

/** The result for a store whose center no longer has the product. Screens leave such stores out. */
export const NOT_IN_CENTER = '센터에 상품이 없습니다(이미 삭제됨)'

/** Returns the stores that a person must handle. They count even while the whole task is pending or has failed. */
export const manualStores = (task: LocalTask): [storeId: string, result: TaskStoreResult][] =>
  Object.entries(task.stores ?? {}).filter(([, { state }]) => state === 'manual')

export const hasManual = (task: LocalTask): boolean =>
  task.state === 'manual' || manualStores(task).length > 0

export const needsAttention = (task: LocalTask): boolean => task.state === 'failed' || hasManual(task)

/** Returns the two numbers in the top bar. */
export const attentionCounts = (
  { tasks, notifications }: Pick<InboxSnapshot, 'tasks' | 'notifications'>,
  setupSteps: number,
) => ({
  tasks: tasks.filter(needsAttention).length + setupSteps,
  alerts: notifications.filter(({ read, unsupported }) => !read && !unsupported).length,
})

export function attentionText(task: LocalTask): string {
  if (task.state === 'manual') return task.result
  const ofStores = manualStores(task).map(([, { result }]) => result ?? '')
  return [...(task.state === 'failed' ? [task.result] : []), ...ofStores].join('\n')
}
