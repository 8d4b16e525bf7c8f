import type { TitleWords } from '../prepared-product'

/* Names and descriptions made of the words that shoppers search for. */

/** Returns numbers from 0 up to, but not including, 1. */
export type Random = () => number

/** The center refuses longer names. */
const LONGEST_CHANNEL_NAME = 47
const LONGEST_PAGE_TITLE = 100
const LONGEST_DESCRIPTION = 160

const wordsIn = (text: string): string[] => text.split(/\s+/).filter(Boolean)

export function shuffle<Item>(items: readonly Item[], random: Random): Item[] {
  const shuffled = [...items]
  for (let last = shuffled.length - 1; last >= 0; last--) {
    const chosen = Math.floor(random() * (last + 1))
    const moved = shuffled.splice(chosen, 1, ...shuffled.slice(last, last + 1))
    shuffled.splice(last, 1, ...moved)
  }
  return shuffled
}

/** The name that shoppers see: the core, the sizes, and as many of the other words as there is room for. */
export function makeChannelTitle(
  { core, keywords, modifiers, specs }: TitleWords,
  forbiddenWords: readonly string[],
  categoryPath: string | undefined,
  random: Random,
): string {
  const [keyword = '', ...otherKeywords] = shuffle(keywords, random)
  const [modifier = '', ...otherModifiers] = shuffle(modifiers, random)
  const rest = [...specs, keyword, modifier, ...otherKeywords, ...otherModifiers].flatMap(wordsIn)

  const forbidden = forbiddenWords.filter(Boolean).map((word) => word.toLowerCase())
  // Shoppers see the category beside the name.
  const levels = new Set(categoryPath?.split('>').map((level) => level.trim().toLowerCase()))
  const seen = new Set<string>()
  const words = [...wordsIn(core), ...rest.filter((word) => !levels.has(word.toLowerCase()))].filter(
    (word) => {
      const key = word.toLowerCase()
      if (seen.has(key) || forbidden.some((part) => key.includes(part))) return false
      seen.add(key)
      return true
    },
  )
  const name = limitRepeatedKeywords(words)
  while (name.length > 1 && name.join(' ').length > LONGEST_CHANNEL_NAME) name.pop()
  return name.join(' ')
}

/** Leaves out words that contain what `most` words before them contain already: the center takes that for spam. */
export function limitRepeatedKeywords(words: readonly string[], most = 2): string[] {
  const keywords = new Set(words.flatMap((word) => word.match(/[가-힣]{2,}/g) ?? []))
  let kept = [...words]
  for (const keyword of [...keywords].toSorted((a, b) => a.length - b.length)) {
    let count = 0
    kept = kept.filter((word) => !word.includes(keyword) || ++count <= most)
  }
  return kept
}

/** The title of the product's page, for search engines. */
export function makePageTitle(
  channelProductName: string,
  productTitle: string,
  { keywords, modifiers }: Pick<TitleWords, 'keywords' | 'modifiers'>,
): string {
  let title = channelProductName
  for (const list of [wordsIn(productTitle), keywords, modifiers]) {
    for (const word of list.map((one) => one.trim())) {
      if (title.toLowerCase().includes(word.toLowerCase())) continue
      const longer = `${title} ${word}`
      if (longer.length > LONGEST_PAGE_TITLE) break
      title = longer
    }
  }
  return title.trim()
}

/** What search engines show below the title. The shorter the product's own title, the more words follow it. */
export function makeSeoDescription(
  productTitle: string,
  tags: readonly string[],
  { keywords, modifiers, specs }: Omit<TitleWords, 'core'>,
): string {
  const known = [...keywords, ...modifiers]
  const newTags = tags.filter((tag) => tag !== '' && !known.some((word) => word.includes(tag)))
  let text = productTitle
  const addBelow = (length: number, words: readonly string[]) => {
    if (text.length < length) text += ` ${words.join(' ')}`
  }
  addBelow(110, keywords.slice(0, 5))
  addBelow(130, modifiers.slice(0, 3))
  addBelow(140, specs.slice(0, 2))
  addBelow(140, newTags.slice(0, 2))
  const shown = text.length > LONGEST_DESCRIPTION ? `${text.slice(0, LONGEST_DESCRIPTION - 3)}...` : text
  return shown.trim()
}
