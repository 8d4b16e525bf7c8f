import type { StandInHosts } from '../../platform/chromium/parts'

/** The servers that play the outside services in a development run, always on 127.0.0.1. */
export interface StandIns extends StandInHosts {
  /** Their certificate (PEM), the only one that the main process's own requests trust then. */
  certificate: string
}

export interface CommandLine {
  /** Started by the system when the person logged in. Installed copies only. */
  launchedAtLogin: boolean
  dataFolder?: string
  standIns?: StandIns
  /** Asks the marketplaces as fast as they answer, which only stand-ins bear. */
  quickPace?: boolean
  /** Registers products with the form that we have made, which only stand-ins take. */
  madeUpForm?: boolean
  storeKey?: Uint8Array
  asInstalled: boolean
  remoteControlFd?: number
  /** The keys that sign the updates of this development run; without them there are none. */
  updateKeys?: readonly string[]
}

export const LOGIN_ARG = '--launched-at-login'

/** Ignores unknown arguments: the system may start an installed copy with arguments of its own. */
export function installedLine(args: readonly string[]): CommandLine {
  return { launchedAtLogin: args.includes(LOGIN_ARG), asInstalled: true }
}
