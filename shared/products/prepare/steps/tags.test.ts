/*
 * Runs the tag steps against a scripted model and an in-memory dictionary of lookups. The helper
 * find records keywords and pauses in one list, so a test can check their order as well as the
 * tags. Model answers are used up in the order given, which makes the number and order of calls
 * part of each scenario.
 */
import { expect, test } from 'vitest'
import type { NaverTag } from '../../prepared-product'
import { model } from '../testing'
import { generalizeKeyword } from './generalize-keyword'
import { searchAndSelectManuTags } from './search-and-select-manu-tags'
import { searchAndSelectNaverTags } from './search-and-select-naver-tags'
import { type FoundTag, searchAndSelectNaverTagsParallel } from './search-and-select-naver-tags-parallel'

const product = {
  productId: 'W000001',
  title: '캠핑 의자',
  category: { fullName: '캠핑>캠핑 의자' },
  tags: ['야외'],
}
const tag = (code: number, text = `태그${code}`): NaverTag => ({ code, text })
/**
 * An answer as the model gives it: texts without codes.
 */
const texts = (...tags: NaverTag[]) => ({ selectedTags: tags.map(({ text }) => text) })

// An empty string is still a string and is kept; only the number falls back to the keyword.
test('a keyword that the model does not reduce stays', async () => {
  const answers = ['의자', '', 5].map((generalizedKeyword) => model({ generalizedKeyword }).ask)
  const found = await Promise.all(answers.map((ask) => generalizeKeyword(ask, '캠핑 의자', '')))
  expect(found.map(({ generalizedKeyword }) => generalizedKeyword)).toEqual(['의자', '', '캠핑 의자'])
})

// After removing repeats the list runs 의자, 태그5, 태그0 and on to 태그128 as number 130. So 태그149 was
// never offered, and 태그 6 fails because this step compares texts exactly, blanks included. With no
// generalized keyword, the title is the query.
test('tags of manufacturers are chosen among the first 130', async () => {
  const results = Array.from({ length: 200 }, (_, index) => `태그${index}`)
  const { ask } = model({ selectedTags: ['태그5', '태그 6', '태그149', '의자'] })
  const asked: unknown[] = []
  const found = await searchAndSelectManuTags(
    ask,
    async (query) => {
      asked.push(query)
      return [{ result: '의자, ,태그5 ,의자' }, { result: results.join(',') }]
    },
    async (tags) => {
      asked.push(tags)
      return [tag(7)]
    },
    product,
    [],
  )
  expect(asked).toEqual(['캠핑 의자', ['태그5', '의자']])
  expect(found.selectedTags).toEqual([tag(7)])
  expect(found.candidates.slice(0, 3)).toEqual(['의자', '태그5', '태그0'])
})

/** Runs the step with a dictionary of tags, and says what was looked up; a number is a pause. */
async function find(
  answers: unknown[],
  dictionary: Record<string, FoundTag[] | Error>,
  { tags = ['야외'], taken = [] }: { tags?: string[]; taken?: NaverTag[] } = {},
) {
  const steps: (string | number)[] = []
  const { ask, requests } = model(...answers)
  const found = await searchAndSelectNaverTagsParallel(
    ask,
    async (keyword) => {
      steps.push(keyword)
      // A keyword missing from the dictionary gives undefined, which counts as a lookup without
      // tags.
      const answer = dictionary[keyword]
      if (answer instanceof Error) throw answer
      return answer
    },
    { ...product, tags },
    taken,
    { sleep: async (ms) => void steps.push(ms) },
  )
  return { ...found, steps, requests }
}

const five = [1, 2, 3, 4, 5].map((code) => tag(code))

// The blank tag does not count, so the eighth word is 8 and 9 is left out. In the first run the
// word 4 has no cached answer, which causes the pause before the second batch; in the second run
// the whole first batch is cached. Five chosen tags reach the minimum, so no further words are
// requested.
test('the category and the first eight words of the seller are looked up, with pauses', async () => {
  const tags = ['1', ' ', '2', '3', '4', '5', '6', '7', '8', '9']
  const cached = five.map((one) => ({ ...one, cached: true }))
  const first = { 캠핑의자: cached, 1: cached, 2: cached, 3: cached }
  const waited = await find([texts(...five)], first, { tags })
  expect(waited.steps).toEqual(['캠핑의자', '1', '2', '3', '4', 1000, '5', '6', '7', '8'])
  const { steps, selectedTags } = await find([texts(...five)], { ...first, 4: cached }, { tags })
  expect(steps).not.toContain(1000)
  expect(selectedTags).toEqual(five)
})

// Code 7 and the text 보온병 are both excluded by the one taken tag, and code 0 is dropped. The two
// codes of 캠핑 의자 share one shown text, and naming it returns both, whatever code the answer
// carries. The proposed words were searched before, so no second search follows.
test('tags that the product has already stay out, and one text may have several codes', async () => {
  const { selectedTags, requests } = await find(
    [{ selectedTags: [{ text: '캠핑의자', code: 99 }, '없음'] }, { scenarios: ['야외', '캠핑 의자'] }],
    { 캠핑의자: [tag(1, '캠핑 의자'), tag(7), tag(8, '보온병')], 야외: [tag(2, '캠핑의자'), tag(1), tag(0)] },
    { taken: [tag(7, '보온 병')] },
  )
  expect(selectedTags).toEqual([tag(1, '캠핑 의자'), tag(2, '캠핑의자')])
  expect(requests[0]?.userContent).toContain('- 태그 후보 목록 (1개): ["캠핑 의자"]')
})

// The first search finds codes 1 and 2, fewer than five, and 낚시 adds 3 to 5. The later choice of
// tag 4 replaces the earlier two. If that choice fails, the first one stays, and if the model
// fails throughout, the selection is empty without an error.
test('when little is found, other words are tried', async () => {
  const dictionary = { 캠핑의자: five.slice(0, 2), 낚시: five }
  const more = await find([texts(...five), { scenarios: ['낚시', 5] }, texts(tag(4))], dictionary)
  expect(more).toMatchObject({ selectedTags: [tag(4)], candidates: five, fallbackTriggered: true })
  const failed = await find([texts(tag(1)), { scenarios: ['낚시'] }, new Error('down')], dictionary)
  expect(failed.selectedTags).toEqual([tag(1)])
  const silent = await find([new Error('down'), new Error('down')], dictionary)
  expect(silent).toMatchObject({ selectedTags: [], fallbackTriggered: true })
})

// The word 5 falls into the second batch, so the outage ends the run even though the first batch
// found tags. An ordinary error on the word 1 merely leaves that word out.
test('only an unreachable center ends the search', async () => {
  const tags = ['1', '2', '3', '4', '5']
  const down = Object.assign(new Error('down'), { code: 'CENTER_UNAVAILABLE' })
  await expect(find([], { 캠핑의자: five, 5: down }, { tags })).rejects.toBe(down)
  const found = await find([texts(...five)], { 캠핑의자: five, 1: new Error('odd') }, { tags })
  expect(found.selectedTags).toEqual(five)
})

// Category and seller tag both squeeze to 캠핑의자, which is already taken.
test('without a word to look up nothing is asked', async () => {
  const found = await find([], {}, { tags: ['캠핑 의자'], taken: [tag(1, '캠핑의자')] })
  expect(found).toMatchObject({ steps: [], selectedTags: [], fallbackTriggered: false })
})

// One lookup gives 40 tags, of which 39 are new; cut to 30 they are codes 1 and 3 to 31. Tag 35 is
// therefore not selectable, and the remaining words are not looked up.
test('the search word by word stops at 30 candidates', async () => {
  const asked: string[] = []
  const many = Array.from({ length: 40 }, (_, index) => tag(index + 1))
  const search = async ([keyword = '']: string[]) => {
    asked.push(keyword)
    return many
  }
  const found = await searchAndSelectNaverTags(
    model(texts(tag(1), tag(35))).ask,
    search,
    product,
    [tag(2)],
    ['체어'],
  )
  expect(asked).toEqual(['체어'])
  expect(found.candidates).toHaveLength(30)
  expect(found.selectedTags).toEqual([tag(1)])
})
