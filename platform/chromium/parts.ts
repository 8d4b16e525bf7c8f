import type { CDPSession, Page } from 'puppeteer-core'
import type { BrowserSession, Unsubscribe } from '../shell'

/** What the parts of this shell ask of one another. */

export interface ShellOptions {
  /** Holds the sessions, the browser's own profile and the instance lock. */
  dataFolder: string
  /** The product's name, as the system shows it. */
  name: string
  /** Names the window class, the key-store entry and the login item; never changes between versions. */
  internalName: string
  version: string
  /** What the browser speaks where the system names no language. */
  language: string
  packaged: boolean
  icon?: string
  /** Development runs only: these hosts are served on this machine, and no other host can be reached. */
  standIns?: StandInHosts
  /** Development runs only: stands in for the system's key store (32 bytes). */
  storeKey?: Uint8Array
}

export interface StandInHosts {
  /** Loopback port that serves https for all of them. */
  port: number
  /** Host names; `*.` in front takes in all subdomains. */
  hosts: readonly string[]
  /** SHA-256 of the certificate's public key, in base64. */
  certificateHash: string
}

/** The one browser process: started on the first need, and again after it died. */
export interface BrowserProcess {
  /** The connection that makes contexts and pages. A hidden page lives as long as the connection that made it. */
  root(): Promise<CDPSession>
  /** A blank hidden page that cannot freeze: windows it opens are refused, its dialogs answered. */
  hiddenPage(contextId: string): Promise<Page>
  /** The process ended by itself or was killed: all contexts and pages are gone. */
  onDied(listener: () => void): Unsubscribe
  close(): Promise<void>
}

/** A browser session as pages and windows use it. */
export interface SessionContext extends BrowserSession {
  /** Opens the session's context, cookies restored, and keeps it open until released. */
  hold(): Promise<HeldContext>
}

export interface HeldContext {
  contextId: string
  release(): void
  /** Watches a page of this context for cookies that its answers set. */
  watch(page: CDPSession): void
}
