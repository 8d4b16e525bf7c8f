import type { ServerNotification } from '../notices/server-notification'

export type TaskState = 'pending' | 'done' | 'skipped' | 'manual' | 'failed'

export interface TaskStoreResult {
  state: TaskState
  result?: string
  /** The seller-center page where the work is done by hand. */
  url?: string
}

/** A stock or price to-do made from a supplier notice. */
export interface LocalTask {
  taskId: string
  state: TaskState
  result: string
  notification: ServerNotification
  /** By store id. */
  stores?: Record<string, TaskStoreResult>
}
