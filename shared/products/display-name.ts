import type { PreparedProduct } from './prepared-product'

/* The names under which products are registered on Toss and 11번가. */

const LONGEST = 100
/** How often a modifier and a keyword join the name, so that sellers of the same product name it differently. */
const CHANCE = 0.7

/** Leaves only what the centers allow in a name. Undefined when that is nothing. */
export function cleanProductName(title: string, forbiddenWords: readonly string[]): string | undefined {
  let name = title
  for (const word of forbiddenWords) {
    const literal = word.replaceAll(/[\\^$.*+?()[\]{}|/-]/g, String.raw`\$&`)
    if (word.trim() !== '') name = name.replaceAll(new RegExp(literal, 'gi'), ' ')
  }
  const allowed = name.replaceAll(/[^0-9A-Za-z가-힣()\-·[\]/&+,~.*_#]+/g, ' ').trim()
  return allowed.slice(0, LONGEST).trim() || undefined
}

/**
 * Draws a name: always what the product is and its sizes, at times with a word before and behind them. The words come
 * from the product's preparation; without them it is the title. Undefined when no name is left.
 */
export function drawProductName(
  { title, titleWords }: Pick<PreparedProduct, 'title' | 'titleWords'>,
  forbiddenWords: readonly string[] = [],
  random: () => number = Math.random,
): string | undefined {
  const core = titleWords?.core?.trim()
  if (!core) return cleanProductName(title, forbiddenWords)
  const specs = trimmed(titleWords?.specs)
  const known = new Set(wordsIn([core, ...specs].join(' ')))
  const draw = (words: readonly string[] | undefined) => {
    const some = trimmed(words)
    if (some.length === 0 || random() >= CHANCE) return []
    return some
      .slice(Math.floor(random() * some.length))
      .slice(0, 1)
      .filter((word) => wordsIn(word).some((part) => !known.has(part)))
  }
  const modifier = draw(titleWords?.modifiers)
  const keyword = draw(titleWords?.keywords)
  const parts =
    random() < 0.5 ? [...modifier, ...keyword, core, ...specs] : [...modifier, core, ...specs, ...keyword]
  const name = [...new Set(parts)].join(' ')
  return cleanProductName(name, forbiddenWords) ?? cleanProductName(title, forbiddenWords)
}

const trimmed = (words: readonly string[] = []) => words.map((word) => word.trim()).filter(Boolean)

const wordsIn = (text: string) => text.toLowerCase().split(/\s+/)
