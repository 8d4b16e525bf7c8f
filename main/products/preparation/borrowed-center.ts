import type { LoginStatus } from '../../../shared/market/login'
import type { PreparedProduct } from '../../../shared/products/prepared-product'
import type { Store } from '../../../shared/stores/store-record'
import { isOurs, marketOf } from '../../../shared/stores/stores'
import type {
  PrepareOwnerclanCodes,
  PrepareProducts,
  WithPreparationCenter,
} from '../../market/products/preparation'

interface BorrowedCenterDeps {
  listStores: () => Promise<readonly Store[]>
  /** Of a SmartStore store. */
  checkStatus: (storeId: string) => Promise<LoginStatus>
  withCenter: WithPreparationCenter
  prepareOwnerclanCodes: PrepareOwnerclanCodes
}

/**
 * Prepares products for other marketplaces than SmartStore. What their preparation looks up stands in SmartStore's center
 * only, so it takes any store of the seller that is logged in there.
 */
export function prepareInBorrowedCenter(deps: BorrowedCenterDeps): PrepareProducts {
  const { withCenter, prepareOwnerclanCodes } = deps
  return async (codes, request) => {
    const lender = await loggedInStore(deps)
    if (lender === undefined) {
      const reason = '상품 준비에 스마트스토어 로그인이 필요합니다'
      request.result.excluded.push(...codes.map((productId) => ({ productId, reason })))
      return []
    }
    const products: PreparedProduct[] = []
    await withCenter(lender.storeId, (center) =>
      prepareOwnerclanCodes(codes, {
        ...request,
        center,
        progress: (...done) => request.progress?.(...done),
        register: async (group) => void products.push(...group),
      }),
    )
    return products
  }
}

async function loggedInStore({ listStores, checkStatus }: BorrowedCenterDeps): Promise<Store | undefined> {
  for (const store of await listStores()) {
    if (!isOurs(store) || marketOf(store) !== 'naver') continue
    if ((await checkStatus(store.storeId)).state === 'logged-in') return store
  }
  return undefined
}
