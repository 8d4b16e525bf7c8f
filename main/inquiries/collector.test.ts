import { afterEach, beforeEach, expect, test } from 'vitest'
import { HOUR, MINUTE, SECOND } from '../../shared/base/time'
import { INQUIRY_UNCERTAIN, QUESTION_GONE } from '../../shared/inquiries/answer-text'
import type { InquiriesSnapshot, Inquiry } from '../../shared/inquiries/inquiry-record'
import type { CollectorStore } from '../../shared/stores/store-record'
import { type FakeClock, fakeClock } from '../base/fake-clock'
import { MarketRequestError } from '../market/center/center-answer'
import { LoginStatusError } from '../market/center/center-work'
import type { AnswerOutcome, MarketInquiries, ReadInquiry } from '../market/market-inquiries'
import { unpacedGovernor } from '../market/traffic/unpaced-governor'
import { type CollectedInquiries, InquiryCollector } from './collector'

const store = (storeId: string, more: Partial<CollectorStore> = {}): CollectorStore => ({
  storeId,
  title: `가게 ${storeId}`,
  marketplaceType: 'naver',
  ...more,
})
const inquiry = (storeId: string, key: string): Inquiry => ({
  key,
  source: 'product',
  storeId,
  storeTitle: `가게 ${storeId}`,
  category: '상품문의',
  askedAt: 1_600_000_000_000,
  waitingMs: 0,
  writer: '',
  productName: '수건',
  productNo: '',
  question,
})

let question: string
let clock: FakeClock
let collector: InquiryCollector
let stores: CollectorStore[]
let listStores: () => Promise<CollectorStore[]>
/** The keys of each store's open inquiries. An error is thrown. */
let open: Map<string, string[] | Error>
/** The stores in the order in which they were read. */
let asked: string[]
let reading: () => Promise<unknown>
let answering: MarketInquiries['answer']
/** What was sent to the center. */
let sent: string[]
let published: InquiriesSnapshot[]

const naver: MarketInquiries = {
  async read({ storeId }, wanted) {
    asked.push(`${storeId} ${wanted}`)
    await reading()
    const keys = open.get(storeId) ?? []
    if (keys instanceof Error) throw keys
    return keys.map((key) => ({ inquiry: inquiry(storeId, key), origin: undefined }))
  },
  answer: (answer) => answering(answer),
}

beforeEach(() => {
  question = '세탁되나요?'
  clock = fakeClock()
  stores = [store('s1'), store('s2'), store('m1', { marketplaceType: 'st11' })]
  listStores = async () => stores
  open = new Map([
    ['s1', ['a', 'b']],
    ['s2', ['c']],
  ])
  asked = []
  sent = []
  reading = async () => {}
  answering = async ({ text, sending }) => {
    sending()
    sent.push(text)
    return { kind: 'stored', message: '등록되었습니다.' }
  }
  published = []
  collector = new InquiryCollector({
    clock,
    governor: unpacedGovernor(clock),
    random: () => 0.5,
    listStores: () => listStores(),
    markets: { naver, toss: { ...naver, conversations: true } },
    publish: (snapshot) => published.push(snapshot),
  })
})
afterEach(() => {
  collector.stop()
  expect(clock.pending()).toBe(0)
})

const settle = () => clock.advance(0)
const snapshot = () => collector.getInquiriesSnapshot()
const keys = () =>
  snapshot()
    .inquiries.map(({ key }) => key)
    .join('')
const states = () => snapshot().stores.map(({ storeId, state }) => `${storeId} ${state}`)
const doubt = (key: string) => {
  const found = snapshot().inquiries.find((one) => one.key === key)
  return found && [found.uncertain, found.retryAllowed]
}
const refused = (code: string) => ({ ok: false, error: expect.objectContaining({ code }) })

/** Holds every reading until it is called. */
function held() {
  const waiting: (() => void)[] = []
  reading = () => new Promise<void>((resolve) => waiting.push(resolve))
  return async () => {
    waiting.shift()?.()
    await settle()
  }
}

test('a person collects on any computer, and whoever listens hears of each collection', async () => {
  const told: CollectedInquiries[] = []
  collector.onCollected((collected) => told.push(collected))
  collector.start()
  expect(snapshot()).toMatchObject({ manualOnly: true, running: false })
  await collector.refreshInquiries()
  expect(keys()).toBe('abc')
  expect(states()).toEqual(['s1 ok', 's2 ok'])
  expect(snapshot()).toMatchObject({ running: false, progress: { phase: 'done' }, collectedAt: clock.now() })
  expect(clock.pending()).toBe(0)

  open.set('s1', ['b'])
  stores = [store('s1')]
  await collector.refreshInquiries()
  expect(keys()).toBe('b')
  expect(states()).toEqual(['s1 ok'])
  expect(told.map(({ previous, current }) => [previous?.inquiries.length, current.inquiries.length])).toEqual(
    [
      [undefined, 3],
      [3, 1],
    ],
  )
})

test('the computer with the automatic work collects every hour, and failed stores in between', async () => {
  open.set('s1', new Error('센터 응답 시간 초과'))
  open.set('s2', new LoginStatusError('smartstore', 'logged-out'))
  collector.start()
  collector.setAuto(true)
  expect(snapshot().nextRunAt).toBe(clock.now() + 10 * MINUTE)
  await clock.advance(10 * MINUTE)
  expect(snapshot().stores).toMatchObject([
    { state: 'error', message: expect.stringContaining('수집에 실패'), retryAt: clock.now() + 3 * MINUTE },
    { state: 'logged-out', retryAt: undefined },
  ])
  open.set('s1', ['a'])
  asked = []
  await clock.advance(3 * MINUTE)
  expect(asked).toEqual(['s1 open'])
  expect(keys()).toBe('a')
  await clock.advance(HOUR)
  expect(asked).toEqual(['s1 open', 's1 open', 's2 open'])
  collector.setAuto(false)
  expect(snapshot()).toMatchObject({ manualOnly: true, nextRunAt: undefined })
})

test('what a store has shown stays to be seen while it cannot be read, and nobody answers it', async () => {
  collector.start()
  await collector.refreshInquiries()
  const seenAt = clock.now()
  await clock.advance(MINUTE)
  const earlier = () => snapshot().earlier?.map((one) => [one.key, one.seenAt])
  for (const failure of [new Error('offline'), new LoginStatusError('smartstore', 'logged-out')]) {
    open.set('s1', failure)
    await collector.refreshInquiries()
    expect([keys(), earlier()]).toEqual([
      'c',
      [
        ['a', seenAt],
        ['b', seenAt],
      ],
    ])
  }
  expect(await collector.answerInquiry('a', '네')).toEqual(refused('INQUIRY_ANSWER'))
  open.set('s1', ['b'])
  await collector.refreshInquiries()
  expect([keys(), earlier()]).toEqual(['bc', undefined])
})

test('a list of stores that cannot be read costs no inquiry', async () => {
  collector.start()
  await collector.refreshInquiries()
  listStores = () => Promise.reject(new Error('offline'))
  await collector.refreshInquiries()
  expect(keys()).toBe('abc')
  expect(states()).toEqual(['s1 error', 's2 error'])
})

test('a store that was missing from the list for once is read again when it is back', async () => {
  collector.start()
  await collector.refreshInquiries()
  const all = stores
  stores = [store('s1')]
  await collector.refreshInquiries()
  expect(keys()).toBe('ab')
  stores = all
  await collector.refreshInquiries()
  expect(keys()).toBe('abc')
})

test('requests during a run are served by one more pass', async () => {
  const next = held()
  collector.start()
  void collector.refreshInquiries('s1')
  await settle()
  const both = Promise.all([collector.refreshInquiries('s2'), collector.refreshInquiries('s1')])
  for (let index = 0; index < 3; index += 1) await next()
  await both
  expect(asked).toEqual(['s1 open', 's1 open', 's2 open'])
})

test('what was read of a store that is logged out meanwhile, or after a stop, is dropped', async () => {
  const next = held()
  collector.start()
  void collector.refreshInquiries()
  await settle()
  collector.clearStoreInquiries('s1')
  await next()
  await next()
  expect(keys()).toBe('c')
  void collector.refreshInquiries()
  await settle()
  collector.stop()
  await next()
  expect(published.at(-1)).toEqual({ running: false, manualOnly: true, stores: [], inquiries: [] })
})

test('a stored answer takes its inquiry away, and no reading gets in the way of the next answer', async () => {
  collector.start()
  await collector.refreshInquiries()
  asked = []
  open.set('s1', [])
  for (const [key, left] of [
    ['a', 'bc'],
    ['b', 'c'],
  ] as const) {
    expect(await collector.answerInquiry(key, '네, 됩니다.')).toEqual({
      ok: true,
      data: { verified: true, message: '등록되었습니다.' },
    })
    expect(keys()).toBe(left)
    await clock.advance(20 * SECOND)
  }
  expect(asked).toEqual([])
  await clock.advance(10 * SECOND)
  expect(asked).toEqual(['s1 open'])
})

test('an answer counts more than a list that was read before it', async () => {
  const { answerInquiry, refreshInquiries } = collector
  collector.start()
  await refreshInquiries()
  const next = held()
  void refreshInquiries('s1')
  await settle()
  await answerInquiry('a', '네, 됩니다.')
  answering = async ({ sending }) => {
    sending()
    return { kind: 'uncertain' }
  }
  await answerInquiry('b', '네')
  await next()
  expect([keys(), doubt('b')]).toEqual(['bc', [true, false]])
  await next()
  expect([keys(), doubt('b')]).toEqual(['abc', [true, true]])
})

test.each<[string, () => Promise<AnswerOutcome>, string, string]>([
  [
    'somebody has answered elsewhere',
    async () => ({ kind: 'answered-before' }),
    'INQUIRY_ANSWERED',
    '이미 답변된 문의입니다',
  ],
  [
    'its customer has deleted',
    async () => Promise.reject(new MarketRequestError('문의를 찾을 수 없습니다.', { status: 400 })),
    'INQUIRY_GONE',
    QUESTION_GONE,
  ],
])('an inquiry that %s leaves the list, and the seller hears why', async (_, answer, code, message) => {
  answering = answer
  collector.start()
  await collector.refreshInquiries()
  asked = []
  expect(await collector.answerInquiry('a', '네, 됩니다.')).toEqual({
    ok: false,
    error: { code, message },
  })
  expect(keys()).toBe('bc')
  await clock.advance(30 * SECOND)
  expect(asked).toEqual(['s1 open'])
})

test('what a customer has written since is shown at once', async () => {
  answering = async ({ read }) => {
    const renewed = { ...read.inquiry, question: '세탁되나요? 건조기는요?' }
    return { kind: 'asked-more', renewed: { ...read, inquiry: renewed } }
  }
  collector.start()
  await collector.refreshInquiries()
  asked = []
  expect(await collector.answerInquiry('a', '네, 됩니다.')).toEqual(refused('INQUIRY_CHANGED'))
  expect(keys()).toBe('abc')
  expect(published.at(-1)?.inquiries[0]).toMatchObject({ key: 'a', question: '세탁되나요? 건조기는요?' })
  expect(asked).toEqual([])
})

test('an answer that may have been stored is sent again only after a reading and a word of the seller', async () => {
  const work = answering
  answering = async ({ text, sending }) => {
    sending()
    sent.push(text)
    throw new Error('dropped')
  }
  collector.start()
  await collector.refreshInquiries()
  const uncertain = { ok: false, error: { code: 'INQUIRY_UNCERTAIN', message: INQUIRY_UNCERTAIN } }
  asked = []
  expect(await collector.answerInquiry('a', '하나')).toEqual(uncertain)
  expect(doubt('a')).toEqual([true, false])
  expect(await collector.answerInquiry('a', '둘', true)).toEqual(uncertain)
  await settle()
  // The store is read again by itself.
  expect(asked).toEqual(['s1 open'])

  // A reading that fails proves nothing.
  open.set('s1', new Error('offline'))
  await collector.refreshInquiries('s1')
  open.set('s1', ['a', 'b'])
  await collector.refreshInquiries('s1')
  expect(doubt('a')).toEqual([true, true])
  answering = work
  expect(await collector.answerInquiry('a', '셋')).toEqual(uncertain)
  expect(sent).toEqual(['하나'])
  expect(await collector.answerInquiry('a', '넷', true)).toMatchObject({ ok: true })
  expect(sent).toEqual(['하나', '넷'])
})

test('an inquiry that is gone from the center is no longer in doubt', async () => {
  answering = async ({ sending }) => {
    sending()
    open.set('s1', new Error('offline'))
    await collector.refreshInquiries('s1')
    return { kind: 'uncertain' }
  }
  collector.start()
  await collector.refreshInquiries()
  await collector.answerInquiry('a', '하나')
  for (const read of [new Error('offline'), ['b'], ['a', 'b']]) {
    open.set('s1', read)
    await collector.refreshInquiries('s1')
  }
  expect(doubt('a')).toEqual([undefined, undefined])
})

test.each<[name: string, key: string, text: string, code: string, message: string]>([
  ['a long answer', 'a', 'ㄱ'.repeat(1001), 'INQUIRY_ANSWER', '1~1000자'],
  ['a long chat answer', 'toss:s1:1', 'ㄱ'.repeat(501), 'INQUIRY_ANSWER', '1~500자'],
  ['an unknown inquiry', 'z', '네', 'INQUIRY_ANSWER', '잠시 후 다시'],
])('%s is refused, and nothing is sent', async (_name, key, text, code, message) => {
  collector.start()
  await collector.refreshInquiries()
  expect(await collector.answerInquiry(key, text)).toEqual({
    ok: false,
    error: { code, message: expect.stringContaining(message) },
  })
  expect(sent).toEqual([])
})

test('one answer at a time, and none for what has changed while it waited', async () => {
  stores = [store('s1'), store('s2', { marketplaceType: 'toss' })]
  let go = () => {}
  const work = answering
  answering = async (answer) => {
    await new Promise<void>((resolve) => (go = resolve))
    return work(answer)
  }
  collector.start()
  await collector.refreshInquiries()
  const first = collector.answerInquiry('a', '하나')
  await settle()
  expect(await collector.answerInquiry('a', '둘')).toEqual(refused('INQUIRY_BUSY'))
  open.set('s1', ['b'])
  await collector.refreshInquiries('s1')
  go()
  expect(await first).toEqual(refused('INQUIRY_ANSWER'))

  // In a chat the customer may have written something else since.
  const second = collector.answerInquiry('c', '셋')
  await settle()
  question = '아니요, 취소해 주세요.'
  await collector.refreshInquiries('s2')
  go()
  expect(await second).toEqual(refused('INQUIRY_CHANGED'))

  const third = collector.answerInquiry('b', '넷')
  await settle()
  collector.stop()
  collector.start()
  await collector.refreshInquiries()
  go()
  expect(await third).toEqual(refused('INQUIRY_ANSWER'))
  expect(sent).toEqual([])
})

test('a chat in which nothing was written since gets its answer, although it was read again', async () => {
  stores = [store('s1', { marketplaceType: 'toss' })]
  const work = answering
  answering = async (answer) => {
    // Another answer to the same store has just been stored.
    await collector.refreshInquiries('s1')
    return work(answer)
  }
  collector.start()
  await collector.refreshInquiries()
  expect(await collector.answerInquiry('b', '네')).toMatchObject({ ok: true })
  expect(sent).toEqual(['네'])
})

test('the answered ones of all stores are read on request, and a store that fails says so', async () => {
  open.set('s1', new Error('offline'))
  collector.start()
  const [answered] = await Promise.all([collector.getAnsweredInquiries(), collector.getAnsweredInquiries()])
  expect(asked).toEqual(['s1 answered', 's2 answered'])
  expect(answered.stores).toMatchObject([{ state: 'error', message: expect.any(String) }, { state: 'ok' }])
  expect(answered.inquiries.map(({ key }: ReadInquiry['inquiry']) => key)).toEqual(['c'])
  expect(snapshot().inquiries).toEqual([])
})

test('the answered ones come part by part while they take long', async () => {
  reading = () => clock.sleep(asked.length * 15 * SECOND)
  collector.start()
  const get = async (since?: number) => {
    const part = collector.getAnsweredInquiries(since)
    await clock.advance(10 * SECOND)
    return part
  }
  let part = await get()
  const parts = [part]
  while (part.running) parts.push((part = await get(part.collectedAt)))
  expect(parts.map(({ inquiries }) => inquiries.length)).toEqual([0, 2, 2, 2, 3])
  expect(asked).toEqual(['s1 answered', 's2 answered'])
  // Whoever asks for the rest of what has ended gets that, and everybody else a new reading.
  expect((await get(part.collectedAt)).inquiries).toHaveLength(3)
  expect(asked).toHaveLength(2)
  await get()
  expect(asked).toHaveLength(3)
  await clock.advance(HOUR)
})

test('a question that the center no longer knows leaves the list', async () => {
  answering = () => Promise.reject(new Error('HTTP 404'))
  collector.start()
  await collector.refreshInquiries()
  open.set('s1', ['b'])
  expect(await collector.answerInquiry('a', '네')).toEqual(refused('INQUIRY_ANSWER'))
  await settle()
  expect(keys()).toBe('bc')
})

test('an answer that could not be sent says what the seller can do about it', async () => {
  answering = () => Promise.reject(new LoginStatusError('smartstore', 'logged-out'))
  collector.start()
  await collector.refreshInquiries()
  const message = '답변을 등록하지 못했습니다. 스마트스토어 로그인이 필요합니다.'
  expect(await collector.answerInquiry('a', '네')).toMatchObject({ error: { message } })
})
