import { centerOptionName, centerOptionValue } from '../../../shared/products/center/center-option'
import { PRODUCT_STATUSES } from '../../../shared/products/center/product-status'

export const productStatuses = [...PRODUCT_STATUSES, 'DELETE'] as const
export type ProductStatus = (typeof productStatuses)[number]

export interface OptionRow {
  id?: number
  optionName1?: string
  price: number
  stockQuantity: number
  usable?: boolean
  sellerManagerCode?: string
  [field: string]: unknown
}

/** What the center's edit screen reads and saves. It has more fields than we know; all are kept. */
export interface ProductForm {
  product: {
    id: number
    name: string
    salePrice: number
    stockQuantity: number
    statusType: ProductStatus
    detailAttribute: {
      optionInfo: {
        optionUsable: boolean
        options: { groupName: string; [field: string]: unknown }[] | null
        optionCombinations: OptionRow[] | null
        optionStandards: unknown[] | null
        [field: string]: unknown
      }
      [field: string]: unknown
    }
    [field: string]: unknown
  }
  singleChannelProductMap: Record<string, unknown>
  simpleAccountInfo?: { accountNo: number }
}

/** A product of a store in the seller center. */
export interface CenterProduct {
  /** The number that forms and bulk changes use. */
  id: number
  /** The number that shoppers and orders know. */
  channelNo: number
  accountId: string
  /** The seller's own code. */
  code: string
  category: string
  registeredAt: number
  sales: number
  /** How many people looked at it in the last months. */
  visits: number
  subscription: boolean
  form: ProductForm
  /**
   * The center refuses all changes to it (`refused`), or only to save its form, because what that holds no longer passes
   * the rules (`outdated`).
   */
  trouble?: 'refused' | 'outdated'
}

export interface NewProduct {
  code: string
  name: string
  price: number
  status?: ProductStatus
  stockQuantity?: number
  category?: string
  option?: { name: string; values: readonly string[] }
}

const FIRST_OPTION_ID = 41_000_000
let lastOptionId = FIRST_OPTION_ID

/** The center numbers the rows of options that are new. */
export function numberOptions(rows: readonly OptionRow[]) {
  for (const row of rows) row.id ??= ++lastOptionId
}

export function newForm(id: number, accountNo: number, wanted: NewProduct): ProductForm {
  const { name, price, option, status = 'SALE', stockQuantity = 9999, category = '50000000' } = wanted
  const rows = option?.values.map(
    (value): OptionRow => ({
      optionName1: centerOptionValue(value),
      price: 0,
      stockQuantity: Math.ceil(stockQuantity / option.values.length),
      usable: true,
      sellerManagerCode: '',
    }),
  )
  if (rows) numberOptions(rows)
  const optionInfo = {
    optionUsable: rows !== undefined,
    useStockManagement: rows !== undefined,
    options: option
      ? [
          {
            groupName: centerOptionName(option.name),
            usable: true,
            optionType: 'COMBINATION',
            sortType: 'CREATE',
          },
        ]
      : null,
    optionCombinations: rows ?? null,
    optionStandards: option ? [] : null,
  }
  return {
    product: {
      id,
      name,
      salePrice: price,
      stockQuantity,
      statusType: status,
      leafCategoryId: category,
      customerBenefit: {},
      deliveryInfo: {
        deliveryFee: { deliveryFeeType: 'PAID', baseFee: 3000 },
        claimDeliveryInfo: {
          shippingAddressId: 11,
          shippingAddress: { id: 11 },
          returnAddressId: 12,
          returnAddress: { id: 12 },
        },
      },
      detailContent: { editorType: 'NONE', productDetailInfoContent: `<p>${name}</p>` },
      detailAttribute: { optionInfo, seoInfo: { sellerTags: [] }, productAttributes: [] },
    },
    singleChannelProductMap: { STOREFARM: { selfProductNameUsable: false, channelProductName: '' } },
    simpleAccountInfo: { accountNo },
  }
}

export const statusOf = ({ form }: CenterProduct): ProductStatus => form.product.statusType

/** What can still be bought. */
export function stockOf({ product }: ProductForm): number {
  const { optionUsable, optionCombinations } = product.detailAttribute.optionInfo
  if (!optionUsable) return product.stockQuantity
  return (optionCombinations ?? []).reduce((sum, { stockQuantity }) => sum + stockQuantity, 0)
}

/** As at the center, a product without stock is sold out, and for sale again with some. */
export function followStock({ form }: CenterProduct) {
  const { product } = form
  const stock = stockOf(form)
  if (product.detailAttribute.optionInfo.optionUsable) product.stockQuantity = stock
  if (product.statusType === 'SALE' && stock === 0) product.statusType = 'OUTOFSTOCK'
  else if (product.statusType === 'OUTOFSTOCK' && stock > 0) product.statusType = 'SALE'
}
