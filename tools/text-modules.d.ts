/** A module, built to the text of one script expression. The value of the expression is the module's exports. */
declare module '*?text' {
  const text: string
  export default text
}

/** True in a release build. */
declare const RELEASE: boolean

declare const VERSION: string

/** The address of the release feed's folder, and the public keys that sign it. */
declare const UPDATE_FEED: string
declare const UPDATE_KEYS: readonly string[]
