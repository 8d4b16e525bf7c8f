import type { Site } from '../../server'
import type { Visitor } from '../sessions'
import type { BulkChanges } from './bulk'
import type { ProductExports } from './export'
import { productForms } from './forms'
import { productList } from './list'
import type { ProductBook } from './product-book'

/** All that the center does with products. */
export function productRoutes(
  center: Site<Visitor>,
  book: ProductBook,
  bulk: BulkChanges,
  files: ProductExports,
) {
  productList(center, book, bulk.settleAll)
  bulk.routes(center)
  files.routes(center)
  productForms(center, book, bulk.settleAll)
}
