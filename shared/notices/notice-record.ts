import type { LocalTask } from '../tasks/task-record'
import type { ServerNotification } from './server-notification'

/** A notice in the notification centre. */
export interface InboxNotice extends Omit<ServerNotification, 'payload'> {
  read: boolean
  unsupported?: boolean
}

/** A notice as its producer passes it to the inbox, which adds the other fields. */
export type LocalNotice = Omit<InboxNotice, 'read' | 'unsupported'>

export interface InboxSnapshot {
  notifications: InboxNotice[]
  tasks: LocalTask[]
  count: number
}
