import type { MarketArea } from '../../../shared/market/marketplace'

/** Something that must not be. */
export interface Finding {
  judge: string
  /** What exactly, the same at every look. */
  text: string
  /** How long it may be so while all is well. */
  patienceMs: number
  /** Troubles at the other marketplaces are no excuse for it. */
  market?: MarketArea
  /** Lines of the history with one of these words show how it came about. */
  words: readonly string[]
}
