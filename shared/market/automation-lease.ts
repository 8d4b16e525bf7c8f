/** Whether this computer does the automatic work of the account. */
export type AutomationStanding = 'inactive' | 'owner' | 'other' | 'unconfirmed'

export interface AutomationLeaseSnapshot {
  /** Confirmed a moment ago: only then does automatic work start. */
  owner: boolean
  /** As the backend said last, however long ago. */
  isOwner: boolean
  ownerDeviceId: string
  ownerLabel: string
  heartbeatAt: number
  lastConfirmedAt: number
  vacant: boolean
}

/** What an installed copy tells the backend of itself. */
export interface AppInfo {
  installId: string
  appVersion: string
  packaged: boolean
  platform: string
  osName: string
  osVersion: string
  arch: string
  startedAt: number
  /** This build carries out the commands that come with a heartbeat. */
  commands: boolean
}

/** Something that the maker asks of this copy. */
export interface AppCommand {
  commandId: string
  /** `error-report`, `update`, or one that this build does not know. */
  type: string
  message?: string
}

/** The backend's answer to a claim or a heartbeat. Without an owner's device nobody holds the lease. */
export interface AutomationLeaseReply {
  /** The calling computer holds it. */
  owner: boolean
  ownerDeviceId?: string
  ownerLabel?: string
  heartbeatAt?: number
  commands?: AppCommand[]
}
