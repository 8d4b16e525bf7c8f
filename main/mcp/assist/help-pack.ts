import { appArticles } from './help/app'
import type { Article } from './help/article'
import { orderArticles } from './help/orders'
import { productArticles } from './help/products'
import { startArticles } from './help/start'
import { supportArticles } from './help/support'

/** An article as agents get it. */
interface HelpTopic extends Omit<Article, 'body' | 'detail'> {
  body: string
  detail?: string
}

/** Among topics that fit equally well the first one wins. */
export const HELP_TOPICS: readonly HelpTopic[] = [
  ...startArticles,
  ...orderArticles,
  ...productArticles,
  ...appArticles,
  ...supportArticles,
].map(({ body, detail, ...article }) => ({
  ...article,
  body: body.join('\n'),
  ...(detail && { detail: detail.join('\n') }),
}))

interface HelpHit {
  id: string
  title: string
  /** The place in the article that the question is about. */
  snippet: string
  score: number
}

/** Particles and endings, the longest first. */
const SUFFIXES = (
  '으로는 에서는 하려면 하려고 했는데 했어요 하나요 하는지 하는데 되나요 되는지 인가요 이에요 ' +
  '에서 으로 에게 한테 까지 부터 이랑 하고 해줘 해요 하면 되면 돼요 나요 ' +
  '은 는 이 가 을 를 에 의 로 도 만 랑 요 고'
).split(' ')

/** Words that nearly every question or article has. */
const STOPWORDS = new Set(
  (
    '어떻게 어디 어디서 어디에 뭐 무엇 왜 방법 하는 하나 알려줘 알려 주세요 해주세요 코벨라 앱 좀 나 내 수 있어 있나 없어 안 ' +
    '거 것 되 해 하'
  ).split(' '),
)

export const helpText = ({ body, detail }: Pick<HelpTopic, 'body' | 'detail'>): string =>
  detail ? `${body}\n\n${detail}` : body

export const findHelpTopic = (id: string): HelpTopic | undefined => HELP_TOPICS.find((one) => one.id === id)

/** The words to look for: each as it was written and without its ending. */
export function helpTerms(query: string): string[] {
  const words = query
    .toLowerCase()
    .split(/[^0-9a-z가-힣/]+/)
    .filter(Boolean)
  const forms = words.flatMap((word) => {
    const suffix = SUFFIXES.find((one) => word.endsWith(one) && word.length >= one.length + 2)
    return suffix === undefined ? [word] : [word, word.slice(0, -suffix.length)]
  })
  return [...new Set(forms)].filter((term) => term.length >= 2 && !STOPWORDS.has(term))
}

interface Searched {
  topic: HelpTopic
  title: string
  keywords: string[]
  text: string
}

/** The topics that answer a question, best first. A word counts the more the fewer articles have it. */
export function searchHelp(query: string, limit = 5): HelpHit[] {
  const terms = helpTerms(query)
  if (terms.length === 0) return []
  const all: Searched[] = HELP_TOPICS.map((topic) => ({
    topic,
    title: topic.title.toLowerCase(),
    keywords: topic.keywords.map((keyword) => keyword.toLowerCase()),
    text: helpText(topic).toLowerCase(),
  }))
  const weights = new Map(terms.map((term) => [term, weightOf(term, all)]))
  return all
    .map((searched) => {
      let score = 0
      for (const [term, weight] of weights) score += weight * pointsOf(term, searched)
      return { topic: searched.topic, score: Math.round(score * 100) / 100 }
    })
    .filter(({ score }) => score > 0)
    .toSorted((one, other) => other.score - one.score)
    .slice(0, limit)
    .map(({ topic, score }) => {
      const { id, title } = topic
      return { id, title, snippet: snippetOf(helpText(topic), terms), score }
    })
}

function weightOf(term: string, all: readonly Searched[]): number {
  const having = all.filter(
    ({ title, keywords, text }) =>
      title.includes(term) || text.includes(term) || keywords.some((keyword) => keyword.includes(term)),
  )
  return Math.log(1 + all.length / (1 + having.length))
}

function pointsOf(term: string, { title, keywords, text }: Searched): number {
  const isNear = (keyword: string) =>
    keyword.includes(term) || (keyword.length >= 2 && term.includes(keyword))
  const keywordPoints = keywords.includes(term) ? 6 : keywords.some(isNear) ? 3 : 0
  return keywordPoints + (title.includes(term) ? 4 : 0) + Math.min(4, text.split(term).length - 1)
}

const SNIPPET_LENGTH = 160

/** The text around the first word that was looked for, without its marks. */
export function snippetOf(text: string, terms: readonly string[]): string {
  const plain = text.replaceAll(/[`#*]/g, '').replaceAll(/\s+/g, ' ').trim()
  const lower = plain.toLowerCase()
  const places = terms.map((term) => lower.indexOf(term)).filter((place) => place >= 0)
  const start = Math.max(0, (places.length > 0 ? Math.min(...places) : 0) - 40)
  const end = start + SNIPPET_LENGTH
  return `${start > 0 ? '…' : ''}${plain.slice(start, end)}${end < plain.length ? '…' : ''}`
}
