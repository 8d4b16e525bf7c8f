/*
 * Hands out the edit form of one product and saves it back under the rules of the edit screen. A
 * save is checked in order: the shape of the body, whether the product exists, parts that the
 * stored form has and the body lacks, and at last the field rules, whose mistakes are returned
 * together. Only a form without mistakes replaces the stored one; after that its options are
 * numbered, and stock and status are brought in line. Status and trouble are read from the stored
 * product, not from the body.
 */
import { isRecord, recordOf } from '../../../shared/base/checks'
import { Refusal, type Site, json } from '../../server'
import { channelOf } from '../center-login'
import { badRequest, sends } from '../demands'
import type { Visitor } from '../sessions'
import { type OptionRow, type ProductForm, followStock, numberOptions } from './product'
import type { ProductBook } from './product-book'
import { fromScreen } from './screens'

interface InvalidInput {
  name: string
  message: string
  type: string
}

const invalid = (name: string, message: string): InvalidInput => ({ name, message, type: 'INVALID' })

/** The center can't save a form that misses parts of itself, and does not say why. */
const broken = () => new Refusal(json({ code: 'ERROR', message: '오류가 발생했습니다.' }, 500))

/**
 * Returns only the first mistake of a row, so a row with a bad name and a bad price is reported
 * for its name. The number of groups decides how many optionName fields the row has to fill.
 */
function optionMistake(row: OptionRow, groups: number): InvalidInput | undefined {
  const { price, stockQuantity } = row
  const names = Array.from({ length: groups }, (_, index) => row[`optionName${index + 1}`])
  const isName = (name: unknown) =>
    typeof name === 'string' && name.trim() !== '' && name.length <= 25 && !/[\\*?"<>]/.test(name)
  if (!names.every(isName)) {
    return invalid('optionCombinations', '옵션값을 확인해 주세요.')
  }
  // Discounts on options are allowed here: -10 % 10 gives -0, which equals 0. How far a price may
  // go depends on the sale price and is checked in mistakes.
  if (!Number.isInteger(price) || price % 10 !== 0) {
    return invalid('optionCombinations.price', '옵션가는 10원 단위로 입력해 주세요.')
  }
  if (!Number.isInteger(stockQuantity) || stockQuantity < 0 || stockQuantity > 99_999_999) {
    return invalid('optionCombinations.stockQuantity', '재고수량을 확인해 주세요.')
  }
  return undefined
}

/** What the center's edit screen would mark in red. */
export function mistakes({ product }: Pick<ProductForm, 'product'>): InvalidInput[] {
  const { name, salePrice, stockQuantity, customerBenefit, detailAttribute } = product
  const { optionUsable, options, optionCombinations } = detailAttribute.optionInfo
  const found: (InvalidInput | undefined)[] = [
    typeof name === 'string' && name.trim() !== '' && name.length <= 100
      ? undefined
      : invalid('name', '상품명을 확인해 주세요.'),
    Number.isInteger(salePrice) && salePrice > 0 && salePrice % 10 === 0
      ? undefined
      : invalid('salePrice', '판매가는 10원 단위로 입력해 주세요.'),
    Number.isInteger(stockQuantity) && stockQuantity >= 0
      ? undefined
      : invalid('stockQuantity', '재고수량을 확인해 주세요.'),
  ]
  const discount = recordOf(recordOf(recordOf(customerBenefit).immediateDiscountPolicy).discountMethod)
  // Only a discount in WON is compared with the price: 9,000 off 9,000 is refused, 8,990 is not. A
  // missing value becomes NaN, which compares as false and adds no mistake.
  if (discount.discountUnitType === 'WON' && Number(discount.value) >= salePrice) {
    found.push(invalid('immediateDiscountPolicy', '할인가는 판매가보다 작아야 합니다.'))
  }
  if (optionUsable) {
    const rows = optionCombinations ?? []
    const groups = options ?? []
    if (rows.length === 0 || groups.length === 0) found.push(invalid('options', '옵션을 입력해 주세요.'))
    for (const row of rows) found.push(optionMistake(row, groups.length))
    // Each row becomes one JSON string, so that the values "a,b" and "c" stay distinct from "a"
    // and "b,c", which a plain join would mix up.
    const values = rows.map((row) => JSON.stringify(groups.map((_, index) => row[`optionName${index + 1}`])))
    if (new Set(values).size < values.length) {
      found.push(invalid('optionCombinations', '중복된 옵션이 있습니다.'))
    }
    const isOpen = rows.some(({ stockQuantity: stock }) => stock > 0)
    // One row has to cost exactly the sale price and have stock. When all rows are sold out, a row
    // with price 0 is enough; otherwise a product could not be saved as sold out.
    if (!rows.some(({ price, stockQuantity: stock }) => price === 0 && (stock > 0 || !isOpen))) {
      found.push(invalid('optionCombinations.price', '옵션가가 0원이고 재고가 있는 옵션이 있어야 합니다.'))
    }
    // The range follows the sale price: at 1,500 it is 0 to 1,500, at 5,000 it is -2,500 to 5,000,
    // and at 20,000 it is -10,000 to 10,000. Both ends are allowed.
    const least = salePrice < 2000 ? 0 : -salePrice / 2
    const most = salePrice < 10_000 ? salePrice : salePrice / 2
    if (rows.some(({ price }) => price < least || price > most)) {
      found.push(invalid('optionCombinations.price', '옵션가는 판매가의 50%까지 입력할 수 있습니다.'))
    }
  }
  return found.filter((mistake) => mistake !== undefined)
}

const withoutOptions = {
  optionUsable: false,
  options: null,
  optionCombinations: null,
  optionStandards: null,
}

const isForm = (value: unknown): value is ProductForm =>
  isRecord(value) &&
  isRecord(value.product) &&
  isRecord(value.product.detailAttribute) &&
  isRecord(value.product.detailAttribute.optionInfo)

/** 상품 수정: the form of one product. */
export function productForms(center: Site<Visitor>, book: ProductBook, settle: (now: number) => void) {
  center.event('product-refused', {
    title: 'What a product holds no longer passes the rules of the center, or does again',
    fields: ['accountId', 'code'],
    run({ accountId = '', code = '' }) {
      // If several products share the code, this takes the newest, since byCode keeps the order of
      // the book and leaves out deleted ones.
      const [product] = book.byCode(accountId, code)
      if (!product) throw new Error(`${accountId} has no product ${code}`)
      // The event is a switch: the first run sets the trouble, the next one lifts it. It lifts a
      // trouble of either kind.
      if (product.trouble === undefined) product.trouble = 'outdated'
      else delete product.trouble
      return product.form.product.name
    },
  })

  center.on('GET /api/products/:id', (call) => {
    // Comes before the lookup, so that the form shows what settling changes at this time.
    settle(call.time)
    const product = book.find(channelOf(call).accountId, call.params.id)
    return product ? json(product.form) : json({ code: 'NOT_FOUND', message: '상품이 없습니다.' }, 404)
  })

  center.on('PATCH /api/products', (call) => {
    sends(call)
    fromScreen(call, 'main.product.edit')
    const { body } = call
    if (!isForm(body) || !isRecord(body.savedTemplate) || !isRecord(body.singleChannelProductMap)) {
      throw badRequest('상품 정보를 확인해 주세요.')
    }
    const product = book.find(channelOf(call).accountId, body.product.id)
    if (!product) return json({ code: 'NOT_FOUND', message: '상품이 없습니다.' }, 404)
    const { options } = body.product.detailAttribute.optionInfo
    // Compares only the top level of product: each field that the stored form has must be in the
    // body, whatever its value. More fields than that are accepted and saved.
    if (Object.keys(product.form.product).some((field) => !Object.hasOwn(body.product, field))) throw broken()
    // A group with its name alone is more than the center can bear.
    if (options?.some(({ optionType, sortType }) => !optionType || !sortType)) throw broken()
    const found = mistakes(body)
    // Taken from the stored form, so a status in the body neither gets past this check nor changes
    // the product.
    const { statusType } = product.form.product
    if (statusType === 'CLOSE' || statusType === 'PROHIBITION') {
      found.push(invalid('statusType', '수정할 수 없는 상태의 상품입니다.'))
    }
    if (product.trouble !== undefined) found.push(invalid('product', '수정이 제한된 상품입니다.'))
    if (found.length > 0) {
      return json({ code: 'INVALID_INPUT', message: '입력값을 확인해 주세요.', invalidInputs: found }, 400)
    }
    // The copy keeps the stored form apart from the request body, because the steps below write
    // into it.
    const { product: saved, singleChannelProductMap } = structuredClone(body)
    // The spread keeps simpleAccountInfo, which the body need not have. savedTemplate is required
    // above but not stored.
    product.form = { ...product.form, product: { ...saved, statusType }, singleChannelProductMap }
    // The new form shares this object with saved, as the spread above copies only the top level.
    // Changes to optionInfo from here on therefore reach the stored product.
    const { optionInfo } = saved.detailAttribute
    if (!optionInfo.optionUsable || optionInfo.optionCombinations === null) {
      Object.assign(optionInfo, withoutOptions)
    }
    numberOptions(optionInfo.optionCombinations ?? [])
    // Has to come last: it sums the option rows as they now are, and may switch the kept status
    // between SALE and OUTOFSTOCK.
    followStock(product)
    return json({ productId: product.id })
  })
}
