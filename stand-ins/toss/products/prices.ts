import type { Site } from '../../server'
import type { Account } from '../accounts'
import { refuse, success } from '../envelope'
import type { ProductBook } from './product-book'
import { merchantOf } from './routes'

const API = '/api-public'

/** 가격관리: what shops ask for the same product, and what they would have to ask to be shown first. */
export class PriceManagement {
  /** The shops that get a winner price for each item, or `*`. */
  admitted: readonly number[] | '*' = []
  /** The lowest final price for an item at any shop, by the item's id. */
  readonly winners = new Map<number, number>()

  constructor(private readonly book: ProductBook) {}

  routes(api: Site<Account>) {
    api.on(`GET ${API}/v3/shopping-internal/price-management/items`, (call) => {
      const merchantId = merchantOf(call)
      const { page, pageSize, searchType = '' } = call.query
      if (!['NOT_WINNER', 'NOT_ITEM_WINNER'].includes(searchType) || pageSize !== '500') {
        throw refuse('INVALID_PARAMETER', 'searchType')
      }
      const rows = this.book.of(merchantId, call.time).flatMap(({ id, form, items }) =>
        items.flatMap(({ productItemId, regularSalePrice }) => {
          const winner = this.winners.get(productItemId)
          const { deliveryFee, deliveryFeeType } = form.deliveryPolicy
          const finalPrice = regularSalePrice + Number(deliveryFee)
          if (winner === undefined || winner >= finalPrice) return []
          return [
            {
              id: productItemId,
              productId: id,
              productName: form.productName,
              salePrice: regularSalePrice,
              finalPrice,
              ...(searchType === 'NOT_WINNER'
                ? { recommendedPrice: String(winner) }
                : { itemWinnerPrice: winner, isWinnerItem: false }),
              deliveryFeeType,
            },
          ]
        }),
      )
      const [start, end] = [Number(page) * 500, (Number(page) + 1) * 500]
      return success({ items: rows.slice(start, end), paging: { hasNextPage: end < rows.length } })
    })

    api.on<{ items?: { itemId: number; price: number }[] }>(
      `PUT ${API}/v1/shopping-promotion/merchant-admin/price-management/price`,
      (call) => {
        const products = this.book.of(merchantOf(call), call.time)
        const changes = (call.body.items ?? []).map(({ itemId, price }) => {
          const product = products.find(({ items }) => items.some((one) => one.productItemId === itemId))
          const item = product?.items.find((one) => one.productItemId === itemId)
          if (!item || !Number.isInteger(price) || price < 10 || price > item.originPrice) {
            throw refuse('INVALID_PRICE', '판매가를 확인해 주세요.')
          }
          return () => {
            if (!product?.isFrozen) item.regularSalePrice = price
          }
        })
        for (const change of changes) change()
        return success(null)
      },
    )
  }
}
