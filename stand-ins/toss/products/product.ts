/*
 * Describes a product as it is kept in memory and shapes it into what the routes send back. `form`
 * holds what was last saved, while `items` and `thumbnails` are derived from it with ids filled
 * in, so the list row and the detail view take those two from the product and not from the form.
 * `ProductBook` creates and changes these objects; the functions here only read them, and the
 * status they report depends on the inspection having been brought up to date by the book before.
 */
import type { TossOptionValue } from '../../../shared/toss/options/option-template'
import { clockTime } from '../orders/rows'

/** Why the inspection has refused a product. */
export interface Reasons {
  productReasons?: unknown[]
  imageReasons?: unknown[]
  itemReasons?: unknown[]
}

export interface Item {
  /**
   * Absent on an item that is new in a form; `ProductBook.save` then gives it the next id.
   */
  productItemId?: number
  itemManagementCode: string
  quantity: number
  originPrice: number
  regularSalePrice: number
  isSoldOut: boolean
  isHide?: boolean
  isAdultProduct: boolean
  isMainOption: boolean
  salesOptions: { salesOptionId: number; salesOptionValue: TossOptionValue }[]
  searchOptions: unknown[]
  itemThumbnails: unknown[]
  giftItemIds: unknown[]
}

/** A product as the center's own form sends it. */
export interface ProductForm {
  productName: string
  productManagementCode: string
  isHide?: boolean
  isTaxFree: boolean
  leafCategoryId: number
  items: Item[]
  deliveryPolicy: Record<string, unknown>
  exchangeReturnPolicy: Record<string, unknown>
  productThumbnails: { productThumbnailImageId?: number; productThumbnailUrl: string }[]
  productAdImages: unknown[]
  productDescriptionHtml: { html: string }
  productMandatoryNotice: { mandatoryNoticeCode: string; mandatoryNoticeItems: unknown[] }
  benefits: unknown[]
  searchTags: string[]
}

/**
 * `SELLER` pictures are replaced by those of the form on each save. `CROP` pictures are added when
 * an inspection ends, unless there are some already, and survive later saves.
 */
interface Thumbnail {
  id: number
  url: string
  source: 'SELLER' | 'CROP'
}

export interface Product {
  id: number
  form: ProductForm
  /**
   * Copies of the form's items, so hiding a single item changes it here and leaves `form.items` as
   * it was.
   */
  items: (Item & { productItemId: number })[]
  thumbnails: Thumbnail[]
  createdAt: number
  /** The list shows it only from then on. */
  listedAt: number
  /**
   * Deleting only sets this time. `find` misses the product from then on, while the list keeps
   * showing it for `deleteMs`.
   */
  deletedAt?: number
  /** `COMPLETE`, `REJECTED` or one of the words for an inspection that goes on. */
  inspection: string
  reasons?: Reasons
  /** When the inspection ends. */
  inspectedAt?: number
  /** Toss accepts changes of it and carries none of them out. */
  isFrozen?: boolean
}

/**
 * Matches parts of words, so both `IN_PROGRESS` and `LLM_INSPECTION_IN_PROGRESS` count as running.
 */
export const isInspected = ({ inspection }: Product) => /IN_PROGRESS|READY/.test(inspection)

const isForSale = ({ isSoldOut, quantity }: Item) => !isSoldOut && quantity > 0

/** The word by which the list can be filtered, and what people read. */
export function summaryOf(product: Product): { status: string; label: string } {
  // The order decides: a hidden product under inspection is `INSPECTING`, and a refused one
  // without stock is `REJECTED`.
  const { items, inspection, form } = product
  if (isInspected(product)) return { status: 'INSPECTING', label: '검수중' }
  if (inspection === 'REJECTED') return { status: 'REJECTED', label: '확인 필요' }
  // An item without `isHide` counts as shown. `every` is also true for an empty list, so a product
  // without items is waiting too.
  if (form.isHide || items.every(({ isHide }) => isHide))
    return { status: 'WAITING_FOR_SALE', label: '대기중' }
  // One item that can be bought is enough for `SELLING`, even if all others are sold out.
  return items.some(isForSale)
    ? { status: 'SELLING', label: '판매중' }
    : { status: 'SOLD_OUT', label: '품절' }
}

/** As the list shows it. Most rows lack the seller's code. */
export function rowOf(product: Product) {
  // Only ids divisible by five carry the code: 70000005 has it, 70000006 does not, because
  // spreading `false` adds no key. A deleted product keeps its row but shows no items.
  const { id, form, items, inspection, deletedAt } = product
  return {
    productId: id,
    productName: form.productName,
    ...(id % 5 === 0 && { productManagementCode: form.productManagementCode }),
    productIsHide: form.isHide ?? false,
    summaryStatus: summaryOf(product),
    productInspectionStatus: inspection,
    productItems:
      deletedAt === undefined
        ? items.map(({ itemManagementCode, regularSalePrice }) => ({ itemManagementCode, regularSalePrice }))
        : [],
  }
}

export function detailOf(product: Product) {
  // `salesOptions` is taken out of each item and sent as `saleOptions` with `optionValue`, so the
  // names differ from those a form uses. The product's one inspection state and its item reasons
  // are repeated on each item.
  const { id, form, items, thumbnails, createdAt, inspection, reasons } = product
  const { productDescriptionHtml, deliveryPolicy, exchangeReturnPolicy, productAdImages, benefits } = form
  return {
    id,
    productInfo: {
      productName: form.productName,
      productManagementCode: form.productManagementCode,
      inspectionStatus: inspection,
      isHide: form.isHide ?? false,
      isTaxFree: form.isTaxFree,
      isCultureDeduction: false,
      searchTags: form.searchTags,
      regTs: clockTime(createdAt),
    },
    editableInfo: { editableFields: ['PRODUCT_DESCRIPTION_HTML', 'PRODUCT_THUMBNAILS', 'ITEMS'] },
    categoryInfo: { leafCategoryId: form.leafCategoryId },
    items: items.map(({ salesOptions, ...item }) => ({
      ...item,
      itemName: '',
      inspectionStatus: inspection,
      rejectReasons: reasons?.itemReasons ?? [],
      saleOptions: salesOptions.map(({ salesOptionId, salesOptionValue }) => ({
        salesOptionId,
        optionValue: salesOptionValue,
      })),
    })),
    productThumbnails: thumbnails.map((thumbnail) => ({
      productThumbnailImageId: thumbnail.id,
      productThumbnailUrl: thumbnail.url,
      productThumbnailImageSource: thumbnail.source,
    })),
    productAdImages,
    productDescriptionHtml: { productDescriptionHtml: productDescriptionHtml.html },
    deliveryPolicy,
    exchangeReturnPolicy,
    productMandatoryNotice: form.productMandatoryNotice,
    benefits,
  }
}
