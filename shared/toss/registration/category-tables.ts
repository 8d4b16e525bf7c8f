import * as data from './data/category-tables'

export interface TossLeaf {
  id: number
  name: string
  /** From the top category down. */
  path: string
}

/** What is known of Toss's categories. Keys are the category numbers of the other marketplace, as texts. */
export interface CategoryTables {
  /** In the order that decides between equals. */
  leaves: readonly TossLeaf[]
  naver: ReadonlyMap<string, number>
  eleven: ReadonlyMap<string, number>
  /** Corrections of `eleven`: Toss has refused products in what that gives. */
  elevenOverrides: ReadonlyMap<string, number>
}

export const SEPARATOR = ' > '

export const leafOf = (id: number, path: string): TossLeaf => ({
  id,
  name: path.slice(path.lastIndexOf(SEPARATOR) + (path.includes(SEPARATOR) ? SEPARATOR.length : 1)),
  path,
})

const linesIn = (text: string) => text.split('\n').filter(Boolean)

const pairsIn = (text: string): Map<string, number> =>
  new Map(
    linesIn(text).map((line) => {
      const [from = '', to] = line.split(' ')
      return [from, Number(to)]
    }),
  )

export const shippedTables = (): CategoryTables => ({
  leaves: linesIn(data.TOSS_LEAVES).map((line) => {
    const space = line.indexOf(' ')
    return leafOf(Number(line.slice(0, space)), line.slice(space + 1))
  }),
  naver: pairsIn(data.NAVER_TOSS_CATEGORY_MAP),
  eleven: pairsIn(data.ELEVEN_TOSS_CATEGORY_MAP),
  elevenOverrides: new Map([
    ['1009982', 36407],
    ['1009227', 24133],
    ['1009232', 24175],
  ]),
})
