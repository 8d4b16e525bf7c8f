/** A browser that is installed and doesn't serve. */
export interface FailedBrowser {
  /** What people call it. */
  name: string
  /** Empty when it does not tell. */
  version: string
  fault: BrowserFault
}

/**
 * Why it doesn't serve. `old`: it lacks what we need. `forbidden`: a policy of the computer keeps other programs from driving it. `no-access`: it
 * may not open our folder. `silent`: it runs and does not answer. `ended`: it ended at its start.
 */
export type BrowserFault = 'old' | 'forbidden' | 'no-access' | 'silent' | 'ended'
