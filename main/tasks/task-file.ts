import { isRecord } from '../../shared/base/checks'
import type { ServerNotification } from '../../shared/notices/server-notification'
import type { LocalTask } from '../../shared/tasks/task-record'
import { classifyError } from '../diagnostics/classify'
import { ST11_TWO_FACTOR_PATH } from '../st11/session-response'
import { LOGIN_WAIT_RESULT } from './store-steps'
import { setStoreResult } from './task-types'

export const FAILURE_PREFIX = '자동 처리 실패: '
export const NEW_RESULT = '처리 대기'
/** To-dos that were given up because the supplier could not be asked once more. They can go on without that. */
const OC_CHECK_FAILURE = `${FAILURE_PREFIX}오너클랜 재확인에 실패했습니다`

const PAYLOAD = ['itemKey', 'productName', 'market', 'soldOutOptions', 'oc', 'ocStatus', 'availableOptions']

/** What to keep of a notice. One to all sellers carries more than the to-do needs. */
export function slim(notice: ServerNotification): ServerNotification {
  const { notificationId, createdAt, handler, type, title, storeId, payload } = notice
  if (storeId) return notice
  const kept = isRecord(payload)
    ? Object.fromEntries(PAYLOAD.filter((name) => name in payload).map((name) => [name, payload[name]]))
    : payload
  return { notificationId, createdAt, handler, type, title, body: '', payload: kept }
}

/** The supplier's product takes most of the space. Only a to-do that is still to run needs it. */
export function dropSnapshot(task: LocalTask) {
  const { payload } = task.notification
  if (!isRecord(payload) || !('oc' in payload)) return
  const { oc: _dropped, ...rest } = payload
  task.notification = { ...task.notification, payload: rest }
}

/** A to-do of one store may have its page's address itself, in place of a record for that store. */
type StoredTask = LocalTask & { url?: unknown }

export function tasksIn(json: unknown): LocalTask[] {
  const isTask = (one: unknown): one is StoredTask =>
    isRecord(one) &&
    typeof one.taskId === 'string' &&
    typeof one.state === 'string' &&
    isRecord(one.notification)
  if (!Array.isArray(json) || !json.every(isTask)) throw new Error('할 일 기록을 읽지 못했습니다')
  return json.map(repaired)
}

function repaired({ url, ...task }: StoredTask): LocalTask {
  const { notification, stores, state, result } = task
  if (typeof url === 'string' && notification.storeId && stores === undefined) {
    setStoreResult(task, notification.storeId, { state: state === 'failed' ? 'pending' : state, result, url })
  }
  const isOpen = state === 'failed' || state === 'pending'
  const again = { state: 'pending', attempts: 0 } as const
  if (state === 'failed' && result === OC_CHECK_FAILURE) return { ...task, ...again, result: NEW_RESULT }
  // A lost login counted as a failure once.
  return isOpen && isLoginFailure(result) ? { ...task, ...again, result: LOGIN_WAIT_RESULT } : task
}

function isLoginFailure(result: unknown): boolean {
  if (typeof result !== 'string' || !result.startsWith(FAILURE_PREFIX)) return false
  const message = result.slice(FAILURE_PREFIX.length)
  return classifyError(new Error(message)) === 'auth' || message.includes(ST11_TWO_FACTOR_PATH)
}
