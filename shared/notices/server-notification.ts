type Severity = 'important' | 'normal'

export interface ServerNotification {
  notificationId: string
  createdAt: number
  handler: 'human' | 'system'
  type: string
  title: string
  body: string
  storeId?: string
  orderSeverity?: Severity
  inquirySeverity?: Severity
  payload?: unknown
}
