import { expect, test } from 'vitest'
import { answerLength, isAnswer } from './answer-text'
import { filterInquiries, type InquiryFilter } from './inquiry-list'
import type { Inquiry } from './inquiry-record'
import { inquiryState } from './inquiry-texts'

const inquiry = (key: string, askedAt: number, more: Partial<Inquiry> = {}): Inquiry => ({
  key,
  source: 'product',
  storeId: 's1',
  storeTitle: '',
  category: '상품문의',
  askedAt,
  waitingMs: 0,
  writer: 'da***',
  productName: '순면 수건 LARGE',
  productNo: '',
  question: '',
  ...more,
})
const all = [
  inquiry('b', 2000),
  inquiry('c', 1000, { source: 'customer', question: '언제 오나요?' }),
  inquiry('a', 2000, { storeId: 's2' }),
  inquiry('d', 0),
]

test.each<[InquiryFilter, string]>([
  [{}, 'dcab'],
  [{ sort: 'newest' }, 'bacd'],
  [{ storeId: 's1', kind: 'product' }, 'db'],
  [{ query: '  ' }, 'dcab'],
  [{ query: 'large 언제' }, 'c'],
  [{ query: '환불' }, ''],
])('%o finds %s', (filter, keys) => {
  const found = filterInquiries(all, filter, 3000)
  expect(found.map(({ key }) => key).join('')).toBe(keys)
})

test('waiting times are those of now', () => {
  const waiting = filterInquiries(all, {}, 1500).map(({ key, waitingMs }) => `${key} ${waitingMs}`)
  expect(waiting).toEqual(['d 0', 'c 500', 'a 0', 'b 0'])
})

test('a question without a time has not waited for no time', () => {
  const texts = [0, 1].map((askedAt) => inquiryState({ askedAt, waitingMs: 0 }, false, ' 대기').text)
  expect(texts).toEqual(['미답변', '미답변 · 0분 대기'])
})

test.each([
  ['customer:1', 1000],
  ['toss:s1:9', 500],
])('the answer to %s has at most %i characters, and an emoji counts two', (key, longest) => {
  expect(answerLength(key)).toBe(longest)
  expect(isAnswer('😀'.repeat(longest / 2), longest)).toBe(true)
  expect(isAnswer(`${'😀'.repeat(longest / 2)}.`, longest)).toBe(false)
  expect(isAnswer(' \n\u3000', longest)).toBe(false)
})
