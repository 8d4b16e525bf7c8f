import type { StandInHosts } from '../../platform/chromium/parts'

/** Always at 127.0.0.1: the file names a port, never an address. */
export interface StandIns extends StandInHosts {
  /** The certificate they show (PEM): the main process's own requests trust it and no other. */
  certificate: string
}

export interface CommandLine {
  /** Started by the system when the person logged in. Installed copies only. */
  launchedAtLogin: boolean
  dataFolder?: string
  standIns?: StandIns
  storeKey?: Uint8Array
  asInstalled: boolean
  remoteControlFd?: number
}

export const LOGIN_ARG = '--launched-at-login'

/** The system may start an installed copy with arguments of its own: they are no reason not to start. */
export function installedLine(args: readonly string[]): CommandLine {
  return { launchedAtLogin: args.includes(LOGIN_ARG), asInstalled: true }
}
