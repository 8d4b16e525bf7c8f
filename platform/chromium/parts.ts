import type { CDPSession, Page } from 'puppeteer-core'
import type { BrowserSession, Unsubscribe } from '../shell'

/** The interfaces between the parts of this shell. */

export interface ShellOptions {
  /** Holds the sessions, the browser's own profile and the instance lock. */
  dataFolder: string
  /** The product's name, as the system shows it. */
  name: string
  /** Names the window class, the key-store entry and the login item; never changes between versions. */
  internalName: string
  version: string
  /** The browser's language where the system names none. */
  language: string
  packaged: boolean
  icon?: string
  /** Development runs only: these hosts are served by this machine, and no other host can be reached. */
  standIns?: StandInHosts
  /** Development runs only: replaces the system's key store (32 bytes). */
  storeKey?: Uint8Array
}

export interface StandInHosts {
  /** Port on the loopback address that serves https for all of them. */
  port: number
  /** Host names; a leading `*.` includes all subdomains. */
  hosts: readonly string[]
  /** SHA-256 of the certificate's public key, in base64. */
  certificateHash: string
}

/** The one browser process. It is started when it is first needed, and again after a crash. */
export interface BrowserProcess {
  /**
   * The connection that creates contexts and pages. A hidden page lives as long as the connection that created it.
   */
  root(): Promise<CDPSession>
  /** A blank hidden page that cannot get stuck: its windows are refused, and its dialogs closed. */
  hiddenPage(contextId: string): Promise<Page>
  /** The process crashed or was killed: all contexts and pages are gone. `how` is the signal or the exit code. */
  onDied(listener: (how: string) => void): Unsubscribe
  close(): Promise<void>
}

/** A browser session as pages and windows need it. */
export interface SessionContext extends BrowserSession {
  /** Opens the session's context with its saved cookies, and keeps it open until `release`. */
  hold(): Promise<HeldContext>
}

export interface HeldContext {
  contextId: string
  release(): void
  /** Notices cookies that responses to this page set. */
  watch(page: CDPSession): void
  connections: Connections
}

/** A session's connections to servers. */
export interface Connections {
  /** Makes the next `closeIdle` fast. */
  prepare(): void
  /** Closes those that no request uses now, so that the next request gets a new one. */
  closeIdle(): Promise<void>
}
