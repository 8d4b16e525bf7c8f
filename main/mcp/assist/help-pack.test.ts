/*
 * Checks the help search from the words taken out of a question to the article ranked first, and
 * then the two tools that offer it to agents. The questions are worded as sellers would ask them,
 * so a change to the articles or to the scoring shows here as a different first hit.
 */
import { expect, test } from 'vitest'
import { callTool, someSource } from '../testing'
import { findHelpTopic, HELP_TOPICS, helpTerms, helpText, searchHelp, snippetOf } from './help-pack'

// A word with an ending is searched for both whole and cut, and filler words vanish. Only one
// ending goes, so '스토어에게는' gives '스토어에게'; '나는' stays whole, as a single syllable would be left.
test.each([
  ['어떻게 해?', []],
  ['자동발주 어떻게 켜?', ['자동발주']],
  ['스토어를 추가하려면?', ['스토어를', '스토어', '추가하려면', '추가']],
  ['A/S 전화번호는 어디에 넣나요', ['a/s', '전화번호는', '전화번호', '넣나요', '넣나']],
  ['에서 나는', ['에서', '나는']],
  ['스토어에게는', ['스토어에게는', '스토어에게']],
  ['코벨라에서', ['코벨라에서']],
])('"%s" is searched for as %j', (question, terms) => {
  expect(helpTerms(question)).toEqual(terms)
})

test.each([
  ['자동발주 어떻게 켜?', 'order-auto'],
  ['카카오톡 알림 받는 번호 어디서 바꿔?', 'notifications'],
  ['토스 배송·반품 양식은 어디서 골라?', 'center-setup'],
  ['비번 바꾸고 싶어', 'account'],
  ['다른 컴퓨터에서도 쓸 수 있어? 모니터링 모드가 뭐야', 'processing-pc'],
  ['안 팔리는 상품 지우기', 'product-delete'],
  ['신고한 거 답변 왔나', 'error-report'],
  ['클로드에 연결하려면 MCP 토큰', 'ai-connect'],
  ['충전금 부족이라는데', 'ownerclan'],
  ['자동 발주 보류가 떴어', 'order-auto-exceptions'],
  ['송장 등록이 안 돼요', 'invoice'],
  ['가격 비율이 뭐예요', 'product-settings'],
  ['A/S 전화번호는 어디에 넣나요', 'product-settings'],
])('"%s" is answered by the article %s', (question, id) => {
  expect(searchHelp(question)[0]?.id).toBe(id)
})

test('a search gives five articles at most, best first, and none that has nothing to do with it', () => {
  const hits = searchHelp('스토어 설정')
  expect(hits).toHaveLength(5)
  expect(hits.map(({ score }) => score)).toEqual(hits.map(({ score }) => score).toSorted((a, b) => b - a))
  expect(searchHelp('날씨')).toEqual([])
})

// The excerpt starts 40 characters before the word and is 160 long: 40 + 1 + 119. In the first
// case the word stands at index 40, so the excerpt begins with the text and has no leading
// ellipsis.
test.each([
  ['the beginning', `${'가'.repeat(40)}나${'가'.repeat(200)}`, /^가{40}나가{119}…$/],
  ['the middle', `${'가'.repeat(100)}나${'가'.repeat(200)}`, /^…가{40}나가{119}…$/],
  ['nowhere', '**다** `라`\n\n## 마', /^다 라 마$/],
])('the excerpt of a text with the word in %s', (_, text, excerpt) => {
  expect(snippetOf(text, ['나'])).toMatch(excerpt)
})

test('the articles are as long as an agent reads at once, and each has a name of its own', () => {
  expect(new Set(HELP_TOPICS.map(({ id }) => id)).size).toBe(HELP_TOPICS.length)
  expect(HELP_TOPICS.filter((topic) => helpText(topic).length > 2500).map(({ id }) => id)).toEqual([])
  // Ids are matched with their case: 'account' exists, 'Account' does not.
  expect(findHelpTopic('Account')).toBeUndefined()
})

test('agents read the help without a sign-in, and hear which topics there are', async () => {
  const use = { source: someSource({ signedIn: () => false }) }
  const { value } = await callTool(use, 'search_help', { query: ' 로그아웃 ' })
  expect(value).toHaveProperty(['results', 0, 'id'], 'account')
  const index = expect.arrayContaining([{ id: 'account', title: '내 계정·비밀번호 변경·로그아웃' }])
  expect((await callTool(use, 'search_help', { query: '날씨' })).value).toMatchObject({
    results: [],
    topics: index,
  })
  expect((await callTool(use, 'get_help', { topicId: ' account ' })).value).toMatchObject({
    id: 'account',
    detail: expect.stringContaining('바꿀 수 없는 것'),
  })
  const { refusal = '' } = await callTool(use, 'get_help', { topicId: 'weather' })
  // The refusal is JSON in a string, so an agent gets the valid ids along with the error.
  expect(JSON.parse(refusal)).toEqual({ error: '없는 주제입니다: weather', topics: index })
  expect((await callTool(use, 'search_help', { query: '  ' })).refusal).toContain('query')
})
