import type { PreparedProduct } from '../../products/prepared-product'
import {
  bundleCount,
  isTossPurchaseQuantityAxis,
  pieceUnit,
  TOSS_BUNDLE_AXIS,
  withUnit,
} from '../options/bundle-count'
import { itemCode } from '../options/items'
import type { TossCreateItem, TossOptionTemplate, TossOptionValue } from '../options/option-template'
import type { TossProductDetail } from '../products/product'

type Item = Pick<TossCreateItem, 'itemManagementCode' | 'salesOptions'>

interface Counted {
  units: readonly string[]
  /** How many pieces one purchase has, rather than how many purchases somebody makes at once. */
  isBundle: boolean
}

const countedFields = ({ salesOptions, selectOneSaleOptions }: TossOptionTemplate): Map<number, Counted> =>
  new Map(
    [...salesOptions, ...selectOneSaleOptions.flatMap(({ options }) => options)].flatMap(
      ({ id, key, optionValueTemplate: { formatType, unitValues } }) => {
        const isBundle = TOSS_BUNDLE_AXIS.test(key)
        const isCounted = formatType === 'NUMBER' && (isBundle || isTossPurchaseQuantityAxis(key))
        return isCounted ? [[id, { units: unitValues ?? [], isBundle }] as const] : []
      },
    ),
  )

/** Whether the category asks for any number of pieces. */
export const hasCounts = (template: TossOptionTemplate): boolean => countedFields(template).size > 0

const isSame = (a: TossOptionValue, b: TossOptionValue) =>
  a.type === 'NUMBER' && b.type === 'NUMBER' && a.value === b.value && a.unitValue === b.unitValue

/**
 * Counts the pieces of each item anew, after Toss has refused them. `items` are those of the product, in its order.
 * Returns undefined when the same numbers come out.
 */
export function correctCounts<Own extends Item>(
  items: readonly Own[],
  template: TossOptionTemplate,
  detail: Pick<TossProductDetail, 'items' | 'productInfo'>,
  product: PreparedProduct | undefined,
): Own[] | undefined {
  const fields = countedFields(template)
  const textsOf = ({ itemManagementCode }: Item, index: number): string[] => {
    const option = product?.options.find(
      ({ key }, place) => itemCode(product.productId, key, place) === itemManagementCode,
    )
    if (option) return option.optionAttributes.map(({ value }) => value ?? '')
    const values = detail.items[index]?.saleOptions.map(({ optionValue }) => optionValue) ?? []
    return values.flatMap((value) => (value.type === 'NUMBER' ? [] : value.value))
  }
  const wantedOf = (present: TossOptionValue, { units, isBundle }: Counted, texts: readonly string[]) => {
    if (isBundle) {
      const { title = '', titleWords } = product ?? {}
      const sources = [texts, titleWords?.specs ?? [], [title], [detail.productInfo.productName]]
      return bundleCount(sources, units)
    }
    const unit = present.type === 'NUMBER' ? present.unitValue : undefined
    return { type: 'NUMBER', value: 1, ...withUnit(unit ?? pieceUnit(units)) } as const
  }
  let isChanged = false
  const corrected = items.map((item, index) => {
    const texts = textsOf(item, index)
    const salesOptions = item.salesOptions.map((option) => {
      const field = fields.get(option.salesOptionId)
      const wanted = field && wantedOf(option.salesOptionValue, field, texts)
      if (wanted === undefined || isSame(option.salesOptionValue, wanted)) return option
      isChanged = true
      return { ...option, salesOptionValue: wanted }
    })
    return { ...item, salesOptions }
  })
  return isChanged ? corrected : undefined
}
