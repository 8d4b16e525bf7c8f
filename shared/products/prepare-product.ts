import { recordOf, textFrom } from '../base/checks'
import { shouldPropagate } from './prepare/outage'
import {
  extractCore,
  extractKeywords,
  extractModifiers,
  extractSeasonal,
  extractSpecs,
  extractUnitCapacity,
  fetchAndSelectAttributes,
  generalizeKeyword,
  type SelectedAttribute,
  searchAndSelectManuTags,
  searchAndSelectNaverTagsParallel,
} from './prepare/steps/index'
import type { CategoryAttribute, LlmCaller, PrepareInput } from './prepare/types'
import { getUnitCapacityInfo } from './prepare/unit-capacity-categories'
import type { NaverAttribute, NaverTag, PreparedProduct } from './prepared-product'

export interface PrepareDependencies {
  llm: LlmCaller
  /** Searches the index of manufacturers' tags. */
  searchManuTags: (query: string) => Promise<readonly unknown[]>
  /** These two ask a SmartStore center. */
  categoryAttributes: (categoryId: string) => Promise<readonly CategoryAttribute[]>
  recommendTags: (query: string) => Promise<readonly NaverTag[]>
  sleep: (ms: number) => Promise<void>
}

const MOST_MANU_TAGS = 10

/**
 * Adds to a product all that shoppers find it by. Rejects when a necessary step fails, and after any step in which a
 * service was found to be down.
 */
export async function prepareProduct(
  product: PreparedProduct,
  deps: PrepareDependencies,
): Promise<PreparedProduct> {
  const { llm, step, optionalStep } = guarded(deps.llm)
  const { productId, title, tags, options, naver } = product
  const input: PrepareInput = { productId, title, category: naver.category, tags, options }

  const unit = getUnitCapacityInfo(naver.category.id)
  const capacity =
    unit && (await step(extractUnitCapacity(llm, title, naver.category.name ?? '', unit.displayUnit)))
  const { specs } = await step(extractSpecs(llm, title))
  const { core } = await step(extractCore(llm, input, { specs }))
  const { keywords } = await step(extractKeywords(llm, input, { specs, core }))
  const words = { specs, core, keywords }
  const { modifiers } = await step(extractModifiers(llm, input, words))
  const season = await optionalStep(extractSeasonal(llm, input, words))
  const attributes = await optionalStep(fetchAndSelectAttributes(llm, deps.categoryAttributes, input))
  const generalized: string[] = []
  for (const phrase of core) {
    // One after another, so that an outage ends it.
    const answer = await optionalStep(generalizeKeyword(llm, phrase, title))
    if (answer?.generalizedKeyword) generalized.push(answer.generalizedKeyword)
  }
  const search = async (query: string) =>
    (await deps.searchManuTags(query)).flatMap((hit) => {
      const { result } = recordOf(hit)
      return typeof result === 'string' ? [{ result }] : []
    })
  const known = (texts: readonly string[]) => knownTags(texts, deps.recommendTags)
  const manutags = await step(searchAndSelectManuTags(llm, search, known, input, generalized))
  const taken = [...manutags.selectedTags, ...(naver.manutags ?? []).filter(isTag)]
  const found = await optionalStep(
    searchAndSelectNaverTagsParallel(llm, deps.recommendTags, input, taken, { sleep: deps.sleep }),
  )

  return {
    ...product,
    ...(unit && {
      unitCapacity: {
        unitPriceYn: capacity !== undefined,
        totalCapacityValue: capacity?.totalCapacityValue ?? 0,
        unitCapacity: unit.displayCapacity,
        indicationUnit: unit.displayUnit,
      },
    }),
    titleWords: { core: core[0] ?? '', keywords, modifiers, specs },
    naver: {
      ...naver,
      attributes: (attributes?.attributeValues ?? []).flatMap(listingAttribute),
      tags: found?.selectedTags ?? [],
      manutags: manutags.selectedTags,
    },
    ...(season && { seasonal: withoutReason(season.seasonal) }),
    status: 'valid',
  }
}

/**
 * Steps often do without the model when it fails. An outage must still end the preparation, or every product would
 * become a poor one. So it is remembered here, and thrown when the step ends.
 */
function guarded(ask: LlmCaller) {
  let outage: { error: unknown } | undefined
  const llm: LlmCaller = async (request) => {
    if (outage) throw outage.error
    try {
      return await ask(request)
    } catch (error) {
      if (shouldPropagate(error)) outage ??= { error }
      throw error
    }
  }
  const step = async <Result>(work: Promise<Result>): Promise<Result> => {
    const [outcome] = await Promise.allSettled([work])
    if (outage) throw outage.error
    if (outcome.status === 'rejected') throw outcome.reason
    return outcome.value
  }
  const optionalStep = async <Result>(work: Promise<Result>): Promise<Result | undefined> => {
    try {
      return await step(work)
    } catch (error) {
      if (shouldPropagate(error)) throw error
      return undefined
    }
  }
  return { llm, step, optionalStep }
}

/** Returns the tags that the marketplace knows by exactly this text. */
async function knownTags(
  texts: readonly string[],
  recommendTags: PrepareDependencies['recommendTags'],
): Promise<NaverTag[]> {
  const known: NaverTag[] = []
  for (const text of texts.slice(0, MOST_MANU_TAGS)) {
    const wanted = text.replaceAll(/\s+/g, '')
    try {
      // The marketplace is asked little by little.
      const tag = (await recommendTags(wanted)).find((one) => one.text === wanted)
      if (tag) known.push({ code: tag.code, text: tag.text })
    } catch (error) {
      if (shouldPropagate(error)) throw error
    }
  }
  return known
}

const isTag = ({ code, text }: NaverTag) => typeof code === 'number' && typeof text === 'string'

function listingAttribute(value: SelectedAttribute): NaverAttribute[] {
  const { attributeSeq, attributeName = '', attributeValueSeq, minAttributeValue, maxAttributeValue } = value
  if (typeof attributeValueSeq !== 'number') return []
  const text = textFrom(minAttributeValue)
  return [
    {
      seq: attributeSeq,
      name: attributeName,
      valueSeq: attributeValueSeq,
      value: text ?? '',
      valueUnitCode: value.minAttributeValueUnitCode || undefined,
      minValue: text,
      maxValue: textFrom(maxAttributeValue),
    },
  ]
}

function withoutReason<Season extends { reason: string }>({ reason: _reason, ...season }: Season) {
  return season
}
