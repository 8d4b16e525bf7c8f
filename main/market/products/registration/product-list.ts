import { CodedError } from '../../../base/errors'

interface ProductList {
  /** Whether it has any product now. */
  showsSome: () => Promise<boolean>
  /** Whether the store has products, as something else than the list tells. */
  shouldShowSome: () => Promise<boolean>
}

/**
 * Another computer may have registered the same products. So nothing is sent while the marketplace lists no products at all,
 * unless the store has none.
 */
export async function requireProductList({ showsSome, shouldShowSome }: ProductList) {
  if ((await showsSome()) || !(await shouldShowSome())) return
  const message =
    '센터가 상품 목록을 보내지 않아 이미 등록된 상품인지 확인하지 못했습니다. 잠시 뒤 다시 시도하세요.'
  throw new CodedError('PRODUCTS_UNLISTED', message, { cls: 'upstream' })
}
