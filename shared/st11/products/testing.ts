import type { St11ProductDetail } from './detail'
import { optionItem } from './option-section'

/** A product for 7,500 won without options, as the seller office returns it. */
export const someDetail = (more: object = {}): St11ProductDetail => ({
  productName: '캠핑 컵',
  sellPrice: 10_000,
  // The office has added the dates.
  sellerDiscount: {
    discountMethodCode: '01',
    amount: 2500,
    limitDateYn: 'N',
    startDate: null,
    endDate: '9999-12-31',
    couponYn: 'N',
  },
  stockQuantity: 5,
  option: null,
  selling: { statusCode: '103', periodCode: '3y', endDate: '' },
  delivery: { charge: { chargeTypeCode: '01', charge: 0 }, sendCloseTemplateNo: 7001 },
  detailContent: { detail: '<p>', detailTypeCode: '13' },
  somethingElse: { kept: true },
  ...more,
})

/** Its options by the supplier's code and the value: `{ 'K1 빨강': [extra, stock] }`. */
export function withOptions(
  options: Record<string, readonly [extra: number, stock: number]>,
  more: object = {},
): St11ProductDetail {
  const items = Object.entries(options).map(([name, [price, quantity]]) => {
    const [key = '', ...value] = name.split(' ')
    return optionItem({ price, quantity, sellerStockCode: key && `QV_${key}`, values: [value.join(' ')] })
  })
  const names = [{ name: '색상', values: items.map(({ values }) => values[0]) }]
  return someDetail({
    stockQuantity: items.reduce((sum, { quantity }) => sum + quantity, 0),
    option: { calculated: null, custom: null, sortCode: '00', combination: { names, items } },
    ...more,
  })
}
