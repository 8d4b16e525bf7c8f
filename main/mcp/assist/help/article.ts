/** One article of the manual that AI agents answer from. */
export interface Article {
  /** How agents name it. */
  id: string
  title: string
  /** What sellers ask with, in the spellings that they use. */
  keywords: readonly string[]
  /** Where the wording comes from: whoever changes a label there looks here, too. */
  source: string
  /**
   * Lines of Markdown. Names and messages of the screen stand in back-quotes, exactly as the screen shows them; those that
   * are only similar, and the titles of other articles, in ‘…’.
   */
  body: readonly string[]
  /** How it works in detail: defaults, limits, formulas, and at the end what nobody can change. */
  detail?: readonly string[]
}
