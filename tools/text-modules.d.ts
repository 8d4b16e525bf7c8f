/** A module, built to the text of one script expression. The value of the expression is the module's exports. */
declare module '*?text' {
  const text: string
  export default text
}

/** True in a release build. */
declare const RELEASE: boolean
