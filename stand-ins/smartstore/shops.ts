import { type Goods, campingGoods, homeGoods, livingGoods } from '../goods'
import type { ProductStatus } from './products/product'
import { storeToAdd, stores, webStore } from '../seed'

export interface Shop {
  accountId: string
  goods: readonly Goods[]
  /** Number of product orders in the last thirty days. */
  orders: number
  /** Number of products by status. */
  products: Partial<Record<ProductStatus, number>>
}

const [living, camping, home] = stores

/** Products and orders of each store in the center. */
export const shops: readonly Shop[] = [
  {
    accountId: living.naverAccountId,
    goods: livingGoods,
    orders: 220,
    products: { SALE: 1284, OUTOFSTOCK: 37, WAIT: 4, SUSPENSION: 12, REJECTION: 2 },
  },
  {
    accountId: camping.naverAccountId,
    goods: campingGoods,
    orders: 160,
    products: { SALE: 642, OUTOFSTOCK: 18, CLOSE: 5 },
  },
  {
    accountId: home.naverAccountId,
    goods: homeGoods,
    orders: 120,
    products: { SALE: 873, OUTOFSTOCK: 21, PROHIBITION: 1 },
  },
  { accountId: webStore.naverAccountId, goods: homeGoods, orders: 20, products: { SALE: 96 } },
  { accountId: storeToAdd.naverAccountId, goods: livingGoods, orders: 20, products: { SALE: 12, WAIT: 3 } },
]
