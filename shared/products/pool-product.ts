import { isRecord, recordOf, textFrom } from '../base/checks'
import { recordsIn } from '../smartstore/center-values'
import type { PreparedProduct } from './prepared-product'
import { isItemKey } from './seller-code'

const textsIn = (value: unknown): string[] =>
  (Array.isArray(value) ? value : []).filter((text) => typeof text === 'string')

/** Leaves out what is no text, such as null. Codes may be numbers. */
const textsOf = (record: Record<string, unknown>): Record<string, string> =>
  Object.fromEntries(
    Object.entries(record).flatMap(([name, value]) => {
      const text = textFrom(value)
      return text === undefined ? [] : [[name, text]]
    }),
  )

const listingIn = (listing: unknown) =>
  isRecord(listing) ? { ...listing, category: textsOf(recordOf(listing.category)) } : undefined

const wordsIn = ({ core, keywords, modifiers, specs }: Record<string, unknown>) => ({
  core: textFrom(core) ?? '',
  keywords: textsIn(keywords),
  modifiers: textsIn(modifiers),
  specs: textsIn(specs),
})

/**
 * Reads products as the backend keeps them. Some are years old, so lists and texts may be missing or null, and one such
 * product must not end the registration of hundreds. Amounts are checked by the rules that count with them.
 */
export const poolProducts = (items: unknown): PreparedProduct[] =>
  recordsIn(items).flatMap((item) => {
    const { productId, title, naver, titleWords, unitCapacity } = item
    const { origin, description, modelName, manufacturer, brand, certificationInfo } = textsOf(item)
    if (typeof productId !== 'string' || !isItemKey(productId) || typeof title !== 'string') return []
    const listing = recordOf(naver)
    const product = {
      ...item,
      origin,
      description,
      modelName,
      manufacturer,
      brand,
      certificationInfo,
      images: textsIn(item.images),
      tags: textsIn(item.tags),
      certificateInformation: recordsIn(item.certificateInformation).map(textsOf),
      options: recordsIn(item.options).map((option) => ({
        ...option,
        optionAttributes: recordsIn(option.optionAttributes).map((attribute) => ({
          name: '',
          value: '',
          ...textsOf(attribute),
        })),
      })),
      naver: {
        ...listing,
        category: textsOf(recordOf(listing.category)),
        attributes: recordsIn(listing.attributes),
        tags: recordsIn(listing.tags),
        manutags: recordsIn(listing.manutags),
      },
      st11: listingIn(item.st11),
      toss: listingIn(item.toss),
      titleWords: isRecord(titleWords) ? wordsIn(titleWords) : undefined,
      unitCapacity: isRecord(unitCapacity) ? unitCapacity : undefined,
    }
    // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- the other fields are as we have stored them
    return [product as unknown as PreparedProduct]
  })
