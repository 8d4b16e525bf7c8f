/*
 * Answers a request by finding the name of the output field that the system prompt asks for and
 * running the small rule stored under that name. An answer queued in `next` goes first and is used
 * once. The rules read title, tags and candidate lists out of the user content with regular
 * expressions, so they depend on the exact wording and line layout of the prompts.
 */
import { recordOf } from '../../shared/base/checks'

interface Asked {
  systemPrompt: string
  userContent: string
}

/** The model as far as it can be played: it answers from the request's own words, in the form that the request names. */
export class LanguageModel {
  /** The next answer to a request for this key: `model.next.set('core', { core: [] })`. */
  readonly next = new Map<string, object | null>()

  readonly answer = ({ systemPrompt, userContent }: Asked): object | null => {
    // Takes the first `"word":` after the last output heading. Without a heading `lastIndexOf`
    // gives -1, and `Math.max` turns that into 0, so the whole prompt is searched instead of its
    // last character.
    const key =
      /"(\w+)":/.exec(systemPrompt.slice(Math.max(0, systemPrompt.lastIndexOf('## 출력'))))?.[1] ?? ''
    const set = this.next.get(key)
    // Compares with undefined because null is an answer that can be queued too.
    if (set !== undefined) {
      this.next.delete(key)
      return set
    }
    return answers[key]?.(userContent) ?? {}
  }
}

const answers: Record<string, (content: string) => object> = {
  // Picks the runs of Latin letters, digits and hyphens that hold a digit: '보온 텀블러 500ml' gives
  // ['500ml'].
  specs: (content) => ({ specs: titleIn(content).match(/[\dA-Za-z-]*\d[\dA-Za-z-]*/g) ?? [] }),
  core: (content) => ({ core: [plainWords(titleIn(content)).slice(0, 2).join(' ')] }),
  keywords(content) {
    const { tags } = informationIn(content)
    const words = Array.isArray(tags) && tags.length > 0 ? tags : plainWords(titleIn(content))
    return {
      keywords: ['추천', '용품', '세트', '모음', '소품'].map(
        (word, at) => `${words[at % words.length]} ${word}`,
      ),
    }
  },
  modifiers: () => ({ modifiers: ['튼튼한', '간편한', '가벼운', '미니', '다용도'] }),
  totalCapacityValue: () => ({ totalCapacityValue: 0 }),
  type: () => ({ type: 'year-round', peakMonths: [], relevance: 0, reason: '' }),
  attributeValues(content) {
    const title = titleIn(content)
    const lines = [...content.matchAll(/^(.+) \((?:단일|복수)선택\): (.*)$/gm)]
    return {
      attributeValues: lines.flatMap(([, name, values = '']) =>
        values
          .split(', ')
          .filter((value) => title.includes(value))
          .map((value) => ({ name, value })),
      ),
    }
  },
  generalizedKeyword: (content) => ({
    generalizedKeyword: /검색 키워드: (.*)/.exec(content)?.[1]?.split(' ').at(-1) ?? '',
  }),
  selectedTags(content) {
    const offered: unknown = JSON.parse(/태그 후보 목록.*?: (\[.*\])$/m.exec(content)?.[1] ?? '[]')
    return { selectedTags: Array.isArray(offered) ? offered.slice(0, 5) : [] }
  },
  categoryId(content) {
    const title = titleIn(content)
    // Reads lines such as `123=가구>의자` into the number and the last name, here 123 and 의자. The
    // first leaf named in the title wins, else the first leaf; with no leaves the number is NaN
    // and the answer 'NONE'.
    const leaves = [...content.matchAll(/^(\d+)=.*?([^> ]+)$/gm)]
    const named = leaves.find(([, , name = '']) => title.includes(name)) ?? leaves[0]
    return { categoryId: Number(named?.[1]) || 'NONE' }
  },
  scenarios: () => ({
    scenarios: ['의자', '야외의자', '휴대용의자', '낚시의자', '접이식', '캠핑용품', '미니의자', '경량의자'],
  }),
}

function informationIn(content: string): Record<string, unknown> {
  const json = /상품 ?정보: (\{.*\})$/m.exec(content)?.[1]
  const information: unknown = json === undefined ? {} : JSON.parse(json)
  return recordOf(information)
}

function titleIn(content: string): string {
  const { title } = informationIn(content)
  return typeof title === 'string' ? title : (/상품명: "?(.*?)"?$/m.exec(content)?.[1] ?? '')
}

const plainWords = (title: string) => title.split(/\s+/).filter((word) => !/\d/.test(word))
