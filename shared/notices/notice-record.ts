import type { LocalTask } from '../tasks/task-record'
import type { ServerNotification } from './server-notification'

/** A notice in the notification centre. */
export interface InboxNotice extends Omit<ServerNotification, 'payload'> {
  read: boolean
  unsupported?: boolean
}

/** Where a click on a popup may lead: the inquiries, or a filter of the order board. */
export const noticePages = ['new', 'oc-missing', 'inquiries'] as const
export type NoticePage = (typeof noticePages)[number]

/** A notice as its producer passes it to the inbox, which adds the other fields. */
export interface LocalNotice extends Omit<InboxNotice, 'read' | 'unsupported'> {
  /** Where its popup leads. Without it that is the notification centre. */
  page?: NoticePage
}

export interface InboxSnapshot {
  notifications: InboxNotice[]
  tasks: LocalTask[]
  count: number
}
