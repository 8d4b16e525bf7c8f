import { isRecord, recordOf } from '../../base/checks'
import { optionalText, textOf } from '../../orders/reading/values'
import { sellerCode } from '../../products/seller-code'
import type { TossOptionValue } from '../options/option-template'

/*
 * Products as the seller center of Toss Shopping tells them. Ids are numbers there and texts here, like those of all
 * marketplaces. The records keep all other fields as they came: a change sends the whole product back.
 */

/** A row of the center's list. */
export interface TossListedProduct {
  productId: string
  productName: string
  /** The seller's own code. The list leaves it out for most products. */
  productManagementCode?: string
  /** Waits for its sale. */
  productIsHide: boolean
  summaryStatus: { status: string; label: string }
  productInspectionStatus: string
  productItems: { itemManagementCode: string; regularSalePrice?: number }[]
}

export interface TossDetailItem extends Record<string, unknown> {
  productItemId: string
  /** The supplier's code of the option, with our prefix. */
  itemManagementCode: string
  quantity: number
  /** The highest price that may be asked. */
  originPrice: number
  /** What customers pay. */
  regularSalePrice: number
  isSoldOut: boolean
  isHide?: boolean
  isMainOption?: boolean
  saleOptions: { salesOptionId: number; optionValue: TossOptionValue }[]
  itemName?: string
}

/** A whole product. Amounts that can't be read are NaN: as 0 they would be sent back with the next change. */
export interface TossProductDetail {
  productInfo: Record<string, unknown> & {
    productName: string
    productManagementCode: string
    inspectionStatus: string
    isHide?: boolean
    /** When it was registered; without a zone it is Korean time. */
    regTs?: string
  }
  editableFields: string[]
  leafCategoryId: number
  items: TossDetailItem[]
  /** `CROP`: cut out by the inspection. */
  productThumbnails: { id?: unknown; url: string; source: string }[]
  productAdImages: unknown
  html: string
  deliveryPolicy: Record<string, unknown> & { deliveryFeeType?: string; deliveryFee: number }
  exchangeReturnPolicy: Record<string, unknown>
  productMandatoryNotice: Record<string, unknown>
  benefits: unknown
}

const listOf = (value: unknown): Record<string, unknown>[] =>
  Array.isArray(value) ? value.map(recordOf) : []

const amount = (value: unknown): number | undefined =>
  typeof value === 'number' && Number.isFinite(value) ? value : undefined

const flag = (value: unknown): boolean | undefined => (typeof value === 'boolean' ? value : undefined)

export function tossListedProduct(row: unknown): TossListedProduct {
  const { productId, productName, productManagementCode, productIsHide, summaryStatus, ...more } =
    recordOf(row)
  const { status, label } = recordOf(summaryStatus)
  const code = optionalText(productManagementCode)
  return {
    productId: textOf(productId),
    productName: textOf(productName),
    ...(code !== undefined && { productManagementCode: code }),
    productIsHide: productIsHide === true,
    summaryStatus: { status: textOf(status), label: textOf(label) },
    productInspectionStatus: textOf(more.productInspectionStatus),
    productItems: listOf(more.productItems).map(({ itemManagementCode, regularSalePrice }) => ({
      itemManagementCode: textOf(itemManagementCode),
      regularSalePrice: amount(regularSalePrice),
    })),
  }
}

/** Returns undefined when the answer is no product. */
export function tossProductDetail(answer: unknown): TossProductDetail | undefined {
  const { productInfo, items, deliveryPolicy, ...more } = recordOf(answer)
  if (!isRecord(productInfo) || !Array.isArray(items)) return undefined
  const { productName, productManagementCode, inspectionStatus, isHide, regTs } = productInfo
  const { editableFields } = recordOf(more.editableInfo)
  const { deliveryFeeType, deliveryFee } = recordOf(deliveryPolicy)
  return {
    productInfo: {
      ...productInfo,
      productName: textOf(productName),
      productManagementCode: textOf(productManagementCode),
      inspectionStatus: textOf(inspectionStatus),
      isHide: flag(isHide),
      regTs: optionalText(regTs),
    },
    editableFields: Array.isArray(editableFields) ? editableFields.map(textOf) : [],
    leafCategoryId: Number(recordOf(more.categoryInfo).leafCategoryId),
    items: items.map(detailItem),
    productThumbnails: listOf(more.productThumbnails).map((thumbnail) => ({
      id: thumbnail.productThumbnailImageId,
      url: textOf(thumbnail.productThumbnailUrl),
      source: textOf(thumbnail.productThumbnailImageSource),
    })),
    productAdImages: more.productAdImages,
    html: textOf(recordOf(more.productDescriptionHtml).productDescriptionHtml),
    deliveryPolicy: {
      ...recordOf(deliveryPolicy),
      deliveryFeeType: optionalText(deliveryFeeType),
      deliveryFee: amount(deliveryFee ?? 0) ?? Number.NaN,
    },
    exchangeReturnPolicy: recordOf(more.exchangeReturnPolicy),
    productMandatoryNotice: recordOf(more.productMandatoryNotice),
    benefits: more.benefits,
  }
}

function detailItem(item: unknown): TossDetailItem {
  const fields = recordOf(item)
  const sale = fields.regularSalePrice ?? fields.originPrice
  return {
    ...fields,
    productItemId: textOf(fields.productItemId),
    itemManagementCode: textOf(fields.itemManagementCode),
    quantity: amount(fields.quantity) ?? Number.NaN,
    originPrice: amount(fields.originPrice ?? sale) ?? Number.NaN,
    regularSalePrice: amount(sale) ?? Number.NaN,
    isSoldOut: fields.isSoldOut === true,
    isHide: flag(fields.isHide),
    isMainOption: flag(fields.isMainOption),
    saleOptions: listOf(fields.saleOptions).map(({ salesOptionId, optionValue }) => ({
      salesOptionId: Number(salesOptionId),
      optionValue: valueIn(optionValue),
    })),
    itemName: optionalText(fields.itemName),
  }
}

function valueIn(optionValue: unknown): TossOptionValue {
  const { type, value, unitValue } = recordOf(optionValue)
  if (type !== 'NUMBER') return { type: type === 'DROPDOWN' ? type : 'TEXT', value: textOf(value) }
  const unit = optionalText(unitValue)
  return { type, value: Number(value), ...(unit !== undefined && { unitValue: unit }) }
}

/**
 * The product's own code, read from its items: registration names the only item of a product without options after it.
 * Undefined where only the whole product tells.
 */
export function tossProductCodeFromItems(
  items: readonly { itemManagementCode: string }[],
): string | undefined {
  const [item, another] = items
  if (item === undefined || another !== undefined) return undefined
  const [, itemKey] = /^QV_(W[0-9A-Z]{6})_1$/.exec(item.itemManagementCode) ?? []
  return itemKey === undefined ? undefined : sellerCode(itemKey)
}
