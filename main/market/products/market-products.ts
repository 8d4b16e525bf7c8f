import type { AskedProductEdits } from './asked-edits'
import type { CatalogScan } from './catalog'
import type { MarketDeletion } from './deletion'
import type { ProductEdits } from './product-edits'
import type { MarketFilling } from './registration/filling'
import type { MarketRegistration } from './registration/registration'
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
