/** Whether this computer does the automatic work of the account. */
export type AutomationStanding = 'inactive' | 'owner' | 'other' | 'unconfirmed'

export interface AutomationLeaseSnapshot {
  /** Confirmed a moment ago: only then does automatic work start. */
  owner: boolean
  isOwner: boolean
  ownerDeviceId: string
  ownerLabel: string
  heartbeatAt: number
  lastConfirmedAt: number
  vacant: boolean
}
