import { NotImplementedError } from '../../base/errors'
import type { RegisteredProducts } from '../../market/products/catalog'

/** Keeps the place of the catalog: it knows no store's products, so the marketplaces are asked. */
export const emptyCatalog: Pick<RegisteredProducts, 'isAbsent' | 'lookup' | 'removeKey'> = {
  isAbsent: () => false,
  lookup: () => undefined,
  removeKey() {},
}

export const emptyDeletion = {
  isDeletingProducts: () => false,
  async deleteProductTargets() {
    throw new NotImplementedError()
  },
}
