import { type CatalogScan, unbuiltScan } from './catalog'
import { type MarketDeletion, unbuiltDeletion } from './deletion'
import { type ProductEdits, unbuiltEdits } from './edits'

/** What the application does with the products of one marketplace, whatever their number. */
export interface MarketProducts {
  deletion: MarketDeletion
  scan: CatalogScan
  edits: ProductEdits
}

/** Keeps the place of a marketplace whose products are not built. */
export const unbuiltProducts: MarketProducts = {
  deletion: unbuiltDeletion,
  scan: unbuiltScan,
  edits: unbuiltEdits,
}
