/*
 * Every product of Toss Shopping is a list of items, and each item has a value in every option field that its category
 * asks for.
 */

export interface TossOptionAxis {
  id: number
  /** Its name, as customers read it. */
  key: string
  isOneOfRequiredGroup?: boolean
  optionValueTemplate: {
    /** The field may stay empty. */
    isOption?: boolean
    formatType: string
    unitValues?: readonly string[] | null
    valueCandidates?: readonly string[] | null
  }
}

/** The option fields of a category. */
export interface TossOptionTemplate {
  salesOptions: readonly TossOptionAxis[]
  /** Of each group exactly one field is filled. */
  selectOneSaleOptions: readonly { options: readonly TossOptionAxis[] }[]
}

export type TossOptionValue =
  | { type: 'TEXT' | 'DROPDOWN'; value: string }
  | {
      type: 'NUMBER'
      value: number
      /** One of the field's own units, spelled as the field spells it. */
      unitValue?: string
    }

/** An item that Toss doesn't have yet. */
export interface TossCreateItem {
  quantity: number
  originPrice: number
  regularSalePrice: number
  isSoldOut: boolean
  isAdultProduct: boolean
  /** True for one item of each product: the one that the list shows. */
  isMainOption: boolean
  itemManagementCode: string
  salesOptions: { salesOptionId: number; salesOptionValue: TossOptionValue }[]
  searchOptions: never[]
  itemThumbnails: never[]
  giftItemIds: never[]
}
