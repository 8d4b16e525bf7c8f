import { isRecord } from '../../shared/base/checks'
import { needsAttention } from '../../shared/notices/attention'
import type { ServerNotification } from '../../shared/notices/server-notification'
import type { LocalTask } from '../../shared/tasks/task-record'
import type { Clock } from '../base/clock'
import { keepState, type KeptState } from '../base/state-file'

const STOCK_TASKS = new Set([
  'product.soldout',
  'option.soldout',
  'product.discontinued',
  'product.price',
  'option.price',
  'option.changed',
  'option.restocked',
  'product.restocked',
])

/**
 * Keeps a task for each stock or price notice of the supplier. Nothing carries them out yet, but the backend sends each
 * notice once: one that is not written down here would be lost.
 */
export class TaskList {
  #tasks: LocalTask[] = []
  readonly #kept: KeptState

  /** `file`: `tasks.json` */
  constructor(deps: { file: string; clock: Clock }) {
    this.#kept = keepState({
      ...deps,
      parse: tasksIn,
      take: (saved) => {
        const known = new Set(saved.map(({ taskId }) => taskId))
        this.#tasks = [...saved, ...this.#tasks.filter(({ taskId }) => !known.has(taskId))]
      },
      content: () => this.#tasks,
    })
  }

  readonly attention = (): LocalTask[] => this.#tasks.filter(needsAttention)

  /** Returns for each notice whether it is a task. Throws when they could not be written down. */
  dispatchMany(notices: readonly ServerNotification[]): boolean[] {
    const known = new Set(this.#tasks.map(({ taskId }) => taskId))
    const accepted = notices.map(({ type }) => STOCK_TASKS.has(type))
    const added = notices
      .filter(({ notificationId }, index) => accepted[index] && !known.has(notificationId))
      .map((notification): LocalTask => {
        const { notificationId: taskId } = notification
        return {
          taskId,
          notification: slim(notification),
          state: 'pending',
          attempts: 0,
          result: '처리 대기',
        }
      })
    if (added.length > 0) {
      const before = this.#tasks
      this.#tasks = [...before, ...added]
      try {
        this.#kept.save()
      } catch (error) {
        this.#tasks = before
        throw error
      }
    }
    return accepted
  }
}

/** A notice to all sellers carries more than the task needs. */
function slim(notice: ServerNotification): ServerNotification {
  const { notificationId, createdAt, handler, type, title, storeId, payload } = notice
  if (storeId) return notice
  const kept = ['itemKey', 'productName', 'market', 'soldOutOptions', 'oc', 'ocStatus', 'availableOptions']
  const less = isRecord(payload)
    ? Object.fromEntries(kept.filter((name) => name in payload).map((name) => [name, payload[name]]))
    : payload
  return { notificationId, createdAt, handler, type, title, body: '', payload: less }
}

function tasksIn(json: unknown): LocalTask[] {
  const isTask = (one: unknown): one is LocalTask =>
    isRecord(one) &&
    typeof one.taskId === 'string' &&
    typeof one.state === 'string' &&
    isRecord(one.notification)
  if (!Array.isArray(json) || !json.every(isTask)) throw new Error('작업 목록을 읽지 못했습니다')
  return json
}
