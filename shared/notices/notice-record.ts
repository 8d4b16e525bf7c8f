import type { LocalTask } from '../tasks/task-record'
import type { ServerNotification } from './server-notification'

/** One notice of the notification centre. */
export interface InboxNotice extends Omit<ServerNotification, 'payload'> {
  read: boolean
  unsupported?: boolean
}

/** A notice as its producer hands it over: the inbox adds what it knows itself. */
export type LocalNotice = Omit<InboxNotice, 'read' | 'unsupported'>

export interface InboxSnapshot {
  notifications: InboxNotice[]
  tasks: LocalTask[]
  count: number
}
