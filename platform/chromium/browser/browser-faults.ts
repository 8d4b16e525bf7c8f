import type { BrowserFault, FailedBrowser } from '../../failed-browser'

/** Pages without a window exist since then. An older one would show them all. */
export const OLDEST = 136

/** A browser that could not be used. */
export class BrowserError extends Error {
  constructor(
    readonly fault: BrowserFault,
    message: string,
    cause?: unknown,
  ) {
    super(message, { cause })
  }
}

/** What a browser says when a policy of the computer keeps other programs from driving it. It runs on then, in silence. */
export const isForbidden = (words: string) => words.includes('debugging is disallowed')

/** One that is shut into a container, such as a snap, sees only a part of the person's files. */
export const lacksAccess = (words: string) =>
  /Singleton\w*: Permission denied|Failed to create a ProcessSingleton|cannot create user data directory/i.test(
    words,
  )

export const failedBrowser = (program: string, version: string, error: unknown): FailedBrowser => ({
  name: /edge/i.test(program) ? 'Edge' : /chromium/i.test(program) ? 'Chromium' : 'Chrome',
  version,
  fault: error instanceof BrowserError ? error.fault : 'ended',
})
