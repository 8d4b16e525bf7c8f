import type { ServerNotification } from '../../shared/notices/server-notification'
import type { LocalTask, TaskStoreResult } from '../../shared/tasks/task-record'
import { entryOf } from '../../shared/stores/per-store'
import type { TaskHandler } from './handler'
import { isOver, noticeItem } from './notice-payload'
import { productSyncHandler } from './product-sync'
import { stockSoldOutHandler } from './sold-out'

/** The notices that become to-dos, and who carries them out. */
const handlers: ReadonlyMap<string, TaskHandler> = new Map([
  ['product.soldout', stockSoldOutHandler],
  ['option.soldout', stockSoldOutHandler],
  ['product.discontinued', stockSoldOutHandler],
  ['product.price', productSyncHandler],
  ['option.price', productSyncHandler],
  ['option.changed', productSyncHandler],
  ['option.restocked', productSyncHandler],
  ['product.restocked', productSyncHandler],
])

export const handlerOf = ({ type }: Pick<ServerNotification, 'type'>) => handlers.get(type)

export const isSyncNotice = (notice: Pick<ServerNotification, 'type'>): boolean =>
  handlerOf(notice) === productSyncHandler

/** Returns the supplier's code of the to-do's product; undefined when its notice is malformed. */
export function itemKeyOf({ notification }: LocalTask): string | undefined {
  try {
    return handlerOf(notification)?.itemKey(notification)
  } catch {
    return undefined
  }
}

/** What is carried out first. `asked`: a person waits for it. `ended`: nothing of the product can be delivered. */
export const urgencies = ['asked', 'ended', 'options', 'later'] as const
export type Urgency = (typeof urgencies)[number]

export function urgencyOf({ notification }: Pick<LocalTask, 'notification'>): Urgency {
  const { type } = notification
  if (type === 'option.soldout') return 'options'
  const item = noticeItem(notification)
  const isEnded = item === undefined ? handlerOf(notification) === stockSoldOutHandler : isOver(item)
  return isEnded ? 'ended' : 'later'
}

/** It is still to be carried out, now or later. */
export const isOpen = ({ state }: LocalTask): boolean => state === 'pending' || state === 'failed'

export const storeResult = (task: LocalTask, storeId: string): TaskStoreResult | undefined =>
  entryOf(task.stores, storeId)

/** A store that was not reached yet counts as pending. */
export const isPendingIn = (task: LocalTask, storeId: string): boolean =>
  (storeResult(task, storeId)?.state ?? 'pending') === 'pending'

/** It waits there for something, such as a login. Where it has failed it has no result. */
export const isWaitingIn = (task: LocalTask, storeId: string): boolean =>
  storeResult(task, storeId)?.state === 'pending'

export function setStoreResult(task: LocalTask, storeId: string, result: TaskStoreResult) {
  task.stores = { ...task.stores, [storeId]: result }
}

export function dropStoreResult(task: LocalTask, storeId: string) {
  const { [storeId]: dropped, ...stores } = task.stores ?? {}
  if (dropped) task.stores = stores
}
