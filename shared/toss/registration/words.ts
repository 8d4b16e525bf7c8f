import type { PreparedProduct } from '../../products/prepared-product'

const MOST_TAGS = 10
const SHORTEST_TAG = 2
const LONGEST_TAG = 10

/** The words under which shoppers find a product. */
export function tossSearchTags(
  { tags, naver, titleWords }: Pick<PreparedProduct, 'tags' | 'naver' | 'titleWords'>,
  forbiddenWords: readonly string[],
): string[] {
  const forbidden = forbiddenWords.map((word) => word.trim().toLowerCase()).filter(Boolean)
  const texts = [
    ...(tags ?? []),
    ...[...(naver.manutags ?? []), ...(naver.tags ?? [])].map(({ text }) => text),
    ...(titleWords?.keywords ?? []),
  ]
  const chosen = new Map<string, string>()
  for (const text of texts) {
    const tag = (text ?? '').replaceAll(/[^0-9A-Za-z가-힣]/g, '')
    const key = tag.toLowerCase()
    const fits = tag.length >= SHORTEST_TAG && tag.length <= LONGEST_TAG
    if (!fits || chosen.has(key) || forbidden.some((word) => key.includes(word))) continue
    chosen.set(key, tag)
    if (chosen.size === MOST_TAGS) break
  }
  return [...chosen.values()]
}

/** Products of any kind can be declared under it. */
const ANY_GOODS = 'ETC_GOODS'

/** Chooses how a product is declared, among the forms that its category allows. */
export const pickNoticeCode = (allowed: readonly string[]): string =>
  allowed.includes(ANY_GOODS) ? ANY_GOODS : (allowed[0] ?? ANY_GOODS)

export interface NoticeItem {
  id: number
  content: string
}

/** Leads to the detail page for all that the law wants to be told, rather than guess it. */
export const buildNoticeItems = (items: readonly { id: number }[]): NoticeItem[] =>
  items.map(({ id }) => ({ id, content: '상품 상세 참조' }))
