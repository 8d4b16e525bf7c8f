/** A product as its form in the office has it. */
export type Detail = Record<string, any>

/**
 * Both bounds are included. `Number.isInteger` is false for text, so `"10"` fails just as 10.5
 * does.
 */
const isWhole = (value: unknown, least: number, most = 9_999_999_990): boolean =>
  Number.isInteger(value) && Number(value) >= least && Number(value) <= most

function optionMistake({ names, items }: Detail, sellPrice: number): string | undefined {
  if (!Array.isArray(names) || names.length < 1 || names.length > 3)
    return '옵션명은 1~3개까지 입력할 수 있습니다.'
  if (!Array.isArray(items) || items.length < 1 || items.length > 200)
    return '옵션은 200개까지 등록할 수 있습니다.'
  // What an option may add to or take from the price depends on the price: at 1,990 from 0 to
  // 1,990, at 5,000 from -2,500 to 5,000, at 10,000 from -5,000 to 5,000.
  const least = sellPrice < 2000 ? 0 : -sellPrice / 2
  const most = sellPrice < 10_000 ? sellPrice : sellPrice / 2
  for (const { values, price, quantity, sellerStockCode } of items) {
    // Values stand in the order of the names, one for each, and each must be listed under the name
    // at the same index.
    const isKnown =
      values?.length === names.length &&
      names.every((level, index) => level.values.includes(values[index]) && isValue(values[index]))
    if (!isKnown) return '옵션값을 확인해 주세요.'
    if (!isWhole(price, least, most) || price % 10 !== 0) return '옵션가격을 확인해 주세요.'
    if (!isWhole(quantity, 0, 9999)) return '옵션 재고수량을 확인해 주세요.'
    if (typeof sellerStockCode !== 'string') return '셀러재고번호를 확인해 주세요.'
  }
  // Items with the same values in the same order fall together in the set, so a smaller set means
  // a duplicate.
  const combinations = new Set(items.map(({ values }) => values.join('\n')))
  return combinations.size < items.length ? '중복된 옵션이 있습니다.' : undefined
}

const isValue = (value: unknown) =>
  typeof value === 'string' && value.trim() !== '' && value.length <= 50 && !/[\\*?"<>,]/.test(value)

/** Why the office does not save this. Only a whole product is one. */
export function mistakeIn(
  detail: Detail,
  present: Detail,
  templates: readonly { prdInfoTmpltNo: number }[],
): string | undefined {
  // Null counts as present, so a product without discount or options must send null for them.
  // Nested fields aren't compared here.
  const missing = Object.keys(present).filter((field) => detail[field] === undefined)
  if (missing.length > 0) return `필수 항목이 없습니다. (${missing.join(', ')})`
  const { productName, sellPrice, sellerDiscount, stockQuantity, option, delivery, detailContent } = detail
  if (typeof productName !== 'string' || productName.trim() === '' || productName.length > 100) {
    return '상품명을 확인해 주세요.'
  }
  if (!isWhole(sellPrice, 10) || sellPrice % 10 !== 0) return '판매가는 10원 단위로 입력해 주세요.'
  // No discount is treated as an amount of 0 and passes the check below.
  const { discountMethodCode: method, amount } = sellerDiscount ?? { discountMethodCode: '01', amount: 0 }
  // An amount under method `01` must leave at least 10 of the price, so 4,990 is the most at
  // 5,000. Under `02` the limit is 99 percent.
  if (!['01', '02'].includes(method) || !isWhole(amount, 0, method === '01' ? sellPrice - 10 : 99)) {
    return '기본즉시할인을 확인해 주세요.'
  }
  if (!isWhole(stockQuantity, 0, 999_999)) return '재고수량을 확인해 주세요.'
  if (!templates.some(({ prdInfoTmpltNo }) => prdInfoTmpltNo === delivery.sendCloseTemplateNo)) {
    return '발송예정일 템플릿이 없습니다.'
  }
  const { chargeTypeCode, charge } = delivery.charge
  // Type `01` allows no charge but 0; any other type needs a whole charge of at least 10.
  if (chargeTypeCode === '01' ? charge !== 0 : !isWhole(charge, 10)) return '배송비를 확인해 주세요.'
  if (!detailContent.detail?.trim()) return '상세설명을 입력해 주세요.'
  return option?.combination ? optionMistake(option.combination, sellPrice) : undefined
}
