import { textFrom } from '../../base/checks'
import type { MarketCategory, ProductOption } from '../prepared-product'

export interface LlmRequest {
  systemPrompt: string
  userContent: string
  temperature?: number
}

/** Asks the language model. Nothing is known of the answer but that it is an object. */
export type LlmCaller = (request: LlmRequest) => Promise<Readonly<Record<string, unknown>>>

/** A product as the steps see it. */
export interface PrepareInput {
  productId: string
  title: string
  category?: MarketCategory
  /** The supplier's search words. */
  tags?: readonly string[]
  options?: readonly ProductOption[]
}

/** What earlier steps have found. */
export interface AccumulatedWords {
  specs: readonly string[]
  core: readonly string[]
  keywords: readonly string[]
}

export interface StepOptions {
  systemPromptOverride?: string
  /** Leaves out weights, volumes and counts. Only the step that looks for sizes reads it. */
  excludeCapacity?: boolean
}

/** An attribute of a SmartStore category, as the center describes it. */
export interface CategoryAttribute {
  attributeSeq: number
  attributeName: string
  /** The steps choose values for `SINGLE_SELECT` and `MULTI_SELECT` only. */
  attributeClassificationType: string
  attributeValues?: readonly CategoryAttributeValue[] | null
}

export interface CategoryAttributeValue {
  attributeSeq: number
  attributeValueSeq: number
  /** The value's text. */
  minAttributeValue?: string | number | null
  minAttributeValueUnitCode?: string | null
  maxAttributeValue?: string | number | null
  exposureOrder?: number
}

/** Reads a list of texts out of an answer. */
export const stringArray = (value: unknown): string[] =>
  (Array.isArray(value) ? value : []).flatMap((element) => textFrom(element) ?? [])
