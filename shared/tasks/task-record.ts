import type { ServerNotification } from '../notices/server-notification'

export type TaskState = 'pending' | 'done' | 'skipped' | 'manual' | 'failed'

export interface TaskStoreResult {
  state: TaskState
  result?: string
  /** The page of the seller center on which the seller can do it by hand. */
  url?: string
}

/** A task to change a stock or a price, made from a supplier's notice. */
export interface LocalTask {
  taskId: string
  /** How many runs have failed. Waiting never counts. */
  attempts?: number
  state: TaskState
  result: string
  /** When its notice has come. Tasks of earlier versions don't say. */
  takenAt?: number
  /** When a failed task is tried again by itself. */
  retryAt?: number
  notification: ServerNotification
  /** The keys are store ids. */
  stores?: Record<string, TaskStoreResult>
}
