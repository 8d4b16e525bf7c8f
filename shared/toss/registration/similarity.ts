/** Hangul, Latin letters and digits, in small letters: all that counts when names are compared. */
export const reduced = (text = ''): string => text.replaceAll(/[^0-9A-Za-z가-힣]/g, '').toLowerCase()

function bigramsIn(text: string): Set<string> {
  const letters = reduced(text)
  const bigrams = new Set<string>()
  for (let at = 0; at < letters.length - 1; at++) bigrams.add(letters.slice(at, at + 2))
  return bigrams
}

/** Finds out how alike a text is to each of thousands of known ones, by the pairs of letters that both have. */
export class SimilarTexts {
  readonly #sizes: number[]
  /** In which of the texts each pair stands. */
  readonly #places = new Map<string, number[]>()

  constructor(texts: readonly string[]) {
    this.#sizes = texts.map((text, index) => {
      const bigrams = bigramsIn(text)
      for (const bigram of bigrams) {
        const places = this.#places.get(bigram)
        if (places) places.push(index)
        else this.#places.set(bigram, [index])
      }
      return bigrams.size
    })
  }

  /** Returns a number from 0 (nothing in common) to 1 for each of the texts. */
  to(text: string): Float64Array {
    const bigrams = bigramsIn(text)
    const shared = new Float64Array(this.#sizes.length)
    for (const bigram of bigrams) {
      for (const place of this.#places.get(bigram) ?? []) shared[place] = (shared[place] ?? 0) + 1
    }
    return shared.map((count, index) =>
      count === 0 ? 0 : (2 * count) / (bigrams.size + (this.#sizes[index] ?? 0)),
    )
  }
}
