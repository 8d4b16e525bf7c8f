import { assertNever } from '../../main/base/assert-never'
import { extractImmediateDiscount } from '../../shared/products/center/center-price'
import { ST11_DETAIL_PLACEHOLDER } from '../../shared/st11/products/bulk-row'
import type { Goods } from '../../stand-ins/goods'
import type { Item } from '../../stand-ins/ownerclan/warehouse'
import { statusOf as smartstoreStatus } from '../../stand-ins/smartstore/products/product'
import { ON_SALE, SOLD_OUT } from '../../stand-ins/st11/product-details'
import { summaryOf } from '../../stand-ins/toss/products/product'
import type { Shop, World } from './world'

/** A product of the seller as shoppers see it. */
export interface Listing {
  /** The marketplace's number for it. */
  productNo: string
  code: string
  name: string
  price: number
  state: 'on sale' | 'sold out' | 'other'
  /** It still has the placeholders with which it was registered, for its detail page and its options. */
  isIncomplete?: boolean
  /** What the supplier has under its code. */
  item: Item | undefined
}

/** The backend first knew the others without their options. Those are sold as a whole or not at all. */
export const isKnown = ({ key }: Item): boolean => /^W[NR]/.test(key)

const itemKeyOf = (code: string) => /^(?:QV_)?(W[0-9A-Z]{6})/.exec(code)?.[1] ?? ''

const stateOf = (status: string, onSale: string, soldOut: string): Listing['state'] =>
  status === onSale ? 'on sale' : status === soldOut ? 'sold out' : 'other'

/** What shoppers pay at SmartStore, without an option that costs more. */
export const paidPrice = (product: { salePrice: number; customerBenefit?: unknown }): number =>
  product.salePrice - extractImmediateDiscount(product)

/** What a shop shows at this moment. */
export function listingsOf(world: World, { market, accountId }: Shop): Listing[] {
  const { smartstore, toss, st11, warehouse } = world
  const itemOf = (code: string) => warehouse.items.get(itemKeyOf(code))
  switch (market) {
    case 'smartstore':
      return smartstore.products
        .of(accountId)
        .filter((product) => smartstoreStatus(product) !== 'DELETE')
        .map((product) => {
          const { code, channelNo, form } = product
          const { name } = form.product
          const price = paidPrice(form.product)
          const state = stateOf(smartstoreStatus(product), 'SALE', 'OUTOFSTOCK')
          return { productNo: String(channelNo), code, name, price, state, item: itemOf(code) }
        })
    case 'toss':
      return toss.products.of(accountId).map((product) => {
        const { productManagementCode: code, productName: name } = product.form
        const price = product.items[0]?.regularSalePrice ?? 0
        const state = stateOf(summaryOf(product).status, 'SELLING', 'SOLD_OUT')
        return { productNo: String(product.id), code, name, price, state, item: itemOf(code) }
      })
    case 'st11':
      return (st11.products.get(accountId) ?? []).map((product) => {
        const { prdNo, sellerPrdCd: code, prdNm: name, selPrc: price, selStatCd } = product
        const state = stateOf(selStatCd, ON_SALE, SOLD_OUT)
        const isIncomplete = st11.details.of(product).detailContent.detail === ST11_DETAIL_PLACEHOLDER
        return { productNo: String(prdNo), code, name, price, state, isIncomplete, item: itemOf(code) }
      })
    default:
      return assertNever(market)
  }
}

/** Something of the supplier's that shoppers can buy, also when the supplier has none any more. */
interface Offer extends Listing {
  item: Item
}

export const offersOf = (world: World, shop: Shop): Offer[] =>
  listingsOf(world, shop).flatMap(({ item, ...listing }) =>
    item && listing.state === 'on sale' ? [{ ...listing, item }] : [],
  )

/** What an order of it says about it. */
export function goodsOf({ productNo, code, name, price, item }: Listing): Goods {
  const [first] = item?.options ?? []
  const [attribute] = first?.optionAttributes ?? []
  const values = (item?.options ?? []).map(({ optionAttributes }) => optionAttributes[0]?.value ?? '')
  return {
    productNo,
    code,
    name,
    price,
    cost: item?.price ?? 0,
    ...(attribute && { option: { name: attribute.name, values } }),
  }
}
