import { expect, test } from 'vitest'
import { answersIn, messageIn, normalizeTossInquiry, roomIn, tossInquiryKey } from './inquiries'

const store = { storeId: 's:1', title: '하나생활 토스점' }
const room = roomIn({ roomId: 7, isClosedSession: false, receiver: { name: '박다솜' } })
const NOW = Date.parse('2026-03-15T10:00:00+09:00')

/** `b` is written by the buyer, `m` by the seller, `?` by somebody whom Toss doesn't name; `c` is a card. */
const chat = (...texts: string[]) =>
  texts.map((text, index) => {
    const [who = '', message = ''] = text.split(' ')
    const participantType = { b: 'USER', m: 'MERCHANT' }[who]
    const context = { title: message, description: '흰색', productId: 31, orderProductId: 900100 }
    return messageIn({
      messageId: index + 1,
      participantType,
      sentAt: `2026-03-15T09:0${index}:00`,
      message,
      ...(who === 'c' && { type: 'CONTEXT', context }),
    })
  })
const read = (wanted: 'open' | 'answered', messages = chat(), from = room) =>
  normalizeTossInquiry({ store, room: from, messages, now: NOW }, wanted)

test('the question is what the buyer has written since the seller did', () => {
  const messages = chat('b old', 'm answer', 'c 수납함', 'b one', 'b two', 'c 우산')
  expect(read('open', messages.toReversed())).toEqual({
    key: 'toss:s%3A1:7',
    source: 'customer',
    storeId: 's:1',
    storeTitle: '하나생활 토스점',
    category: '기타',
    askedAt: Date.parse('2026-03-15T09:03:00+09:00'),
    waitingMs: 57 * 60_000,
    writer: '박**',
    productName: '수납함',
    productOption: '흰색',
    productNo: '31',
    imageUrl: undefined,
    productOrderNo: '900100',
    title: '토스쇼핑 고객 채팅',
    question: 'one\n\ntwo',
  })
})

test.each([
  ['the seller spoke last', chat('b one', 'm two'), undefined, 'one > two'],
  ['only cards', chat('c one'), undefined, undefined],
  ['the last one is not named', chat('b one', '? two'), undefined, undefined],
  [
    'and before the answer it belongs to the question',
    chat('b one', '? two', 'm 3'),
    undefined,
    'one two > 3',
  ],
  ['only the seller has written', chat('m hello'), undefined, undefined],
  ['the buyer spoke last', chat('m hello', 'b one'), 'one', undefined],
])('%s', (_, messages, open, answered) => {
  const inquiry = read('answered', messages)
  const text = inquiry && `${inquiry.question.replaceAll('\n\n', ' ')} > ${inquiry.answer}`
  expect([read('open', messages)?.question, text]).toEqual([open, answered])
})

test('a closed chat waits for nothing, but may have been answered', () => {
  const closed = { ...room, isClosed: true }
  expect(read('open', chat('b one'), closed)).toBeUndefined()
  expect(read('answered', chat('b one', 'm two'), closed)?.answer).toBe('two')
})

test.each([
  ['두 장이에요', 2, '두 장이에요\n[사진 2장]'],
  ['', 1, '[사진 1장]'],
])('pictures are counted', (message, pictures, question) => {
  const messages = [
    messageIn({
      messageId: 1,
      participantType: 'USER',
      message,
      imageUrls: Array(pictures).fill('https://'),
    }),
  ]
  expect(read('open', messages)).toMatchObject({ question, askedAt: 0, waitingMs: 0 })
})

test('an answer is found again by its exact text, unless it is an older one', () => {
  const messages = chat('m 네', 'b 네', 'm 네 ', 'm 네', 'c 네')
  expect(answersIn(messages, '네', 1)).toEqual([3, 4])
  expect(
    answersIn([messageIn({ messageId: 5, participantType: 'MERCHANT', message: '네 ' })], '네', 1),
  ).toEqual([])
})

test.each([
  { roomId: 0, isClosedSession: false },
  { roomId: 1 },
  { roomId: '1', isClosedSession: true },
  null,
])('a room that we cannot read fails: %j', (json) => {
  expect(() => roomIn(json)).toThrow('채팅방 응답 형식 오류')
})

test('each store has keys of its own', () => {
  expect(tossInquiryKey('a/b', 12)).toBe('toss:a%2Fb:12')
})
