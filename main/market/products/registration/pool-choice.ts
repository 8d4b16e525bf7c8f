import type { PreparedProduct } from '../../../../shared/products/prepared-product'
import type { LeftOutProduct, RegistrationRequest } from '../../../../shared/products/registration-record'
import type { KovelaApi } from '../../../account/kovela-api'
import type { PreparationRequest, PrepareProducts } from '../preparation'

const MOST_ROUNDS = 5
/** Some products of each round can't be registered, so it asks for more. */
const EXTRA = 1.5
/** The most that the backend answers at once. */
const LOOKUP = 100

type Reason = string | Pick<LeftOutProduct, 'reason' | 'again'>

/**
 * Asked once for all products of a round, then for one after another until there are enough: why the product is left
 * out. What it throws ends the choice.
 */
export type Refusals = (
  products: readonly PreparedProduct[],
) => Promise<(product: PreparedProduct) => Reason | undefined | Promise<Reason | undefined>>

/** Never call it holding an account: what is not ready in the pool takes minutes to prepare. */
export type ChooseProducts = (refusals: Refusals) => Promise<PreparedProduct[]>

interface PoolChoice extends PreparationRequest {
  request: RegistrationRequest
  refusals: Refusals
}

export interface PoolChoiceDeps {
  api: Pick<KovelaApi, 'randomProducts' | 'productsByIds'>
  prepareProducts: PrepareProducts
}

/**
 * Chooses products for a store, at random or by the supplier's codes. There may be fewer than were asked for; the result
 * tells of the others.
 */
export async function chooseFromPool(
  { api, prepareProducts }: PoolChoiceDeps,
  { request, refusals, ...preparation }: PoolChoice,
): Promise<PreparedProduct[]> {
  const ids = 'ids' in request ? [...new Set(request.ids)] : undefined
  const need = 'count' in request ? request.count : new Set(request.ids).size
  const chosen: PreparedProduct[] = []
  const seen = new Set<string>()
  const fromPool = () =>
    ids === undefined
      ? randomProducts(api, Math.ceil((need - chosen.length) * EXTRA))
      : productsByIds(api, ids)
  const isNew = ({ productId }: PreparedProduct) => !seen.has(productId) && Boolean(seen.add(productId))
  // Each round asks for what the one before did not bring.
  for (let round = 0; round < (ids ? 1 : MOST_ROUNDS) && chosen.length < need; round++) {
    const pooled = await fromPool()
    const known = new Set(pooled.map(({ productId }) => productId))
    const unready = [
      ...(ids ?? []).filter((id) => !known.has(id)),
      ...pooled.filter(isIncomplete).map(({ productId }) => productId),
    ].filter((id) => !seen.has(id))
    const prepared = unready.length > 0 ? await prepareProducts(unready, preparation) : []
    const products = [...pooled.filter((product) => !isIncomplete(product)), ...prepared].filter(isNew)
    const reasonOf = await refusals(products)
    for (const product of products) {
      if (chosen.length === need) break
      const reason = await reasonOf(product)
      if (reason === undefined) chosen.push(product)
      else preparation.result.excluded.push(leftOut(product, reason))
    }
  }
  return chosen
}

const isIncomplete = ({ status }: PreparedProduct) => status === 'incomplete'

const leftOut = ({ productId, title: productName }: PreparedProduct, reason: Reason): LeftOutProduct => ({
  productId,
  productName,
  ...(typeof reason === 'string' ? { reason } : reason),
})

/** Products of the pool, whichever. The same may come twice. */
export async function randomProducts(
  api: Pick<KovelaApi, 'randomProducts'>,
  count: number,
): Promise<PreparedProduct[]> {
  const products: PreparedProduct[] = []
  for (let left = count; left > 0; left -= LOOKUP) {
    products.push(...(await api.randomProducts(Math.min(left, LOOKUP))).items)
  }
  return products
}

/** The products of these codes that the pool has. */
export async function productsByIds(
  api: Pick<KovelaApi, 'productsByIds'>,
  ids: readonly string[],
): Promise<PreparedProduct[]> {
  const products: PreparedProduct[] = []
  for (let first = 0; first < ids.length; first += LOOKUP) {
    products.push(...(await api.productsByIds(ids.slice(first, first + LOOKUP))).items)
  }
  return products
}
