import { type AskedProductEdits, unbuiltAskedEdits } from './asked-edits'
import { type CatalogScan, unbuiltScan } from './catalog'
import { type MarketDeletion, unbuiltDeletion } from './deletion'
import { type ProductEdits, unbuiltEdits } from './edits'
import type { MarketFilling } from './filling'
import { type MarketRegistration, unbuiltRegistration } from './registration'
import type { ListWinnerCandidates } from './winner-candidates'

/** What the application does with the products of one marketplace, whatever their number. */
export interface MarketProducts {
  registration: MarketRegistration
  /** Missing where stores are not kept full. */
  filling?: MarketFilling
  deletion: MarketDeletion
  scan: CatalogScan
  edits: ProductEdits
  askedEdits: AskedProductEdits
  /** Missing where sellers do not compete for one place. */
  winnerCandidates?: ListWinnerCandidates
}

/** Keeps the place of what a marketplace doesn't have yet: `{ ...unbuiltProducts, deletion, scan }`. */
export const unbuiltProducts: MarketProducts = {
  registration: unbuiltRegistration,
  deletion: unbuiltDeletion,
  scan: unbuiltScan,
  edits: unbuiltEdits,
  askedEdits: unbuiltAskedEdits,
}
