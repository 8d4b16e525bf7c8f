import type { TossOptionValue } from '../options/option-template'
import { type TossProductDetail, tossProductDetail } from './product'

interface Item extends Record<string, unknown> {
  /** Without the prefix. */
  code: string
  values?: Record<number, TossOptionValue>
}

export const textOption = (value: string): TossOptionValue => ({ type: 'TEXT', value })

/** A whole product as Toss tells it. */
export function tossDetail(
  items: readonly Item[],
  { info = {}, ...more }: { info?: object } & Record<string, unknown> = {},
): TossProductDetail {
  const detail = tossProductDetail({
    productInfo: {
      productName: '컵',
      productManagementCode: 'QV_W123456',
      inspectionStatus: 'COMPLETE',
      regTs: '2026-03-01T09:00',
      ...info,
    },
    categoryInfo: { leafCategoryId: 7 },
    deliveryPolicy: { deliveryFeeType: 'PAID', deliveryFee: 3000 },
    productThumbnails: [
      { productThumbnailUrl: 'https://files.example/1', productThumbnailImageSource: 'SELLER' },
    ],
    items: items.map(({ code, values = {}, ...item }, index) => ({
      productItemId: index + 1,
      itemManagementCode: `QV_${code}`,
      quantity: 100,
      originPrice: 20_000,
      regularSalePrice: 15_000,
      isSoldOut: false,
      isHide: false,
      isMainOption: index === 0,
      saleOptions: Object.entries(values).map(([id, optionValue]) => ({
        salesOptionId: Number(id),
        optionValue,
      })),
      ...item,
    })),
    ...more,
  })
  if (detail === undefined) throw new Error('no product')
  return detail
}
