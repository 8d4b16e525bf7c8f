import { groupBy } from '../../../base/lists'
import { isRecord } from '../../../base/checks'
import type { NaverTag } from '../../prepared-product'
import type { PrepareInput } from '../types'
import { categoryText } from './words-content'

/** Tags are the same whatever blanks they are written with. */
export const squeezed = (text: string): string => text.replaceAll(/\s+/g, '')

/** The last level of the product's category. */
export const categoryWord = (product: PrepareInput): string =>
  squeezed(categoryText(product).split('>').at(-1) ?? '')

/** Collects tags, each code once, without those that the product has as tags of its manufacturer. */
export class TagPool {
  readonly #codes: Set<number>
  readonly #texts: ReadonlySet<string>

  constructor(excluded: readonly NaverTag[]) {
    this.#codes = new Set(excluded.map(({ code }) => code))
    this.#texts = new Set(excluded.map(({ text }) => squeezed(text)))
  }

  /** Returns the words worth a search, each once and without blanks. */
  readonly searchable = (words: readonly string[]): string[] => [
    ...new Set(words.map(squeezed).filter((word) => word !== '' && !this.#texts.has(word))),
  ]

  /** Returns the new ones. */
  readonly take = (tags: readonly NaverTag[]): NaverTag[] =>
    tags.flatMap(({ code, text }) => {
      if (!code || this.#codes.has(code) || this.#texts.has(squeezed(text))) return []
      this.#codes.add(code)
      return [{ code, text }]
    })
}

/** Tags of the same text, which have different codes. The model sees each text once, as the first is written. */
export const groupTags = (tags: readonly NaverTag[]): Map<string, NaverTag[]> =>
  groupBy(tags, ({ text }) => squeezed(text))

export const shownTexts = (groups: Iterable<NaverTag[]>): string[] =>
  [...groups].flatMap(([first]) => (first ? [first.text] : []))

/** Reads an answer and returns the tags with the texts it names. Codes in it count for nothing. */
export const answeredTags = (answer: unknown, groups: ReadonlyMap<string, NaverTag[]>): NaverTag[] =>
  (Array.isArray(answer) ? answer : []).flatMap((entry: unknown) => {
    const text = isRecord(entry) ? entry.text : entry
    return typeof text === 'string' ? (groups.get(squeezed(text)) ?? []) : []
  })
