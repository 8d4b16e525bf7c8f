/*
 * Registers all product routes on one center. The list and the forms get a shared callback that
 * settles bulk changes first and registrations second, so that they can bring the book up to the
 * time of a call before reading it.
 */
import type { Site } from '../../server'
import type { Visitor } from '../sessions'
import type { BulkChanges } from './bulk'
import type { ProductExports } from './export'
import { productForms } from './forms'
import { productList } from './list'
import type { ProductBook } from './product-book'
import type { BulkRegistrations } from './registration'

/** All that the center does with products. */
export function productRoutes(
  center: Site<Visitor>,
  book: ProductBook,
  bulk: BulkChanges,
  files: ProductExports,
  registrations: BulkRegistrations,
) {
  const settle = (now: number) => {
    bulk.settleAll(now)
    registrations.settleAll(now)
  }
  productList(center, book, settle)
  bulk.routes(center)
  files.routes(center)
  registrations.routes(center)
  productForms(center, book, settle)
}
