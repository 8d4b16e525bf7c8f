/** Whether this computer does the account's automatic work. */
export type AutomationStanding = 'inactive' | 'owner' | 'other' | 'unconfirmed'

export interface AutomationLeaseSnapshot {
  /** This computer holds the lease, and the backend has confirmed it recently. Automatic work starts only then. */
  owner: boolean
  /** The backend's last answer, however old it is. */
  isOwner: boolean
  ownerDeviceId: string
  ownerLabel: string
  heartbeatAt: number
  lastConfirmedAt: number
  vacant: boolean
}

/** What an installed copy reports about itself to the backend. */
export interface AppInfo {
  installId: string
  appVersion: string
  packaged: boolean
  platform: string
  osName: string
  osVersion: string
  arch: string
  startedAt: number
  /** This build runs the commands that come with a heartbeat. */
  commands: boolean
}

/** A command from the maker to this copy. */
export interface AppCommand {
  commandId: string
  /** `error-report`, `update`, or a type that this build does not know. */
  type: string
  message?: string
}

/** The backend's response to a claim or a heartbeat. Without `ownerDeviceId` nobody holds the lease. */
export interface AutomationLeaseReply {
  /** This computer holds it. */
  owner: boolean
  ownerDeviceId?: string
  ownerLabel?: string
  heartbeatAt?: number
  commands?: AppCommand[]
}
