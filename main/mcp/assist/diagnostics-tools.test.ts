/*
 * Checks what agents hear when something is wrong: the view built from a diagnostic report, and
 * the two tools that serve this view and the guides. The small builders give complete records that
 * a test changes in just the fields it is about. Most tests build the view directly, which shows
 * its sorting, counting and cutting; the last two go through callTool, where thrown errors and a
 * missing sign-in become refusals. Time is a fixed instant, so ages and order come from offsets to
 * it, and one test moves a fake clock to reach a deadline.
 */
import { expect, test } from 'vitest'
import { HOUR, SECOND } from '../../../shared/base/time'
import type { DiagLogEntry, HealthRow } from '../../../shared/diagnostics/log-record'
import type { StoreSetupView } from '../../../shared/stores/store-setup-record'
import { fakeClock } from '../../base/fake-clock'
import type { DiagnosticReport } from '../../diagnostics/incident-report'
import type { McpDataSource } from '../data-source'
import { callTool, someSource } from '../testing'
import { buildDiagnosticsView } from './diagnostics-view'
import { CODE_GUIDES } from './troubleshooting'

const NOW = Date.parse('2026-01-05T12:00:00+09:00')

/**
 * Unchanged, this entry counts as important: its level is not info and its code is not SUCCESS.
 * Tests that need an ordinary entry must change one of these.
 */
const entry = (change: Partial<DiagLogEntry> = {}): DiagLogEntry => ({
  ts: NOW - HOUR,
  level: 'warn',
  area: 'toss',
  operation: 'orders',
  code: 'HTTP_FAILED',
  message: '주문을 가져오지 못했습니다',
  cls: 'upstream',
  ...change,
})

const row = (change: Partial<HealthRow> = {}): HealthRow => ({
  area: 'toss',
  operation: 'orders',
  failures24h: 0,
  lastSuccessAt: NOW - HOUR,
  ...change,
})

const report = (change: Partial<DiagnosticReport> = {}): DiagnosticReport => ({
  kind: 'manual',
  appVersion: '1.8.0',
  platform: 'win32-x64',
  entries: [],
  health: [],
  contractChecks: [],
  centerAssets: {},
  ...change,
})

/**
 * Builds the view from a partial report. What is passed as known is spread last, so it replaces
 * the defaults for one test.
 */
const view = (change: Partial<DiagnosticReport>, known: Partial<McpDataSource> = {}) =>
  buildDiagnosticsView(
    someSource({
      diagnostics: () => report(change),
      // Fails in each test that does not replace it, so the view must come out without an
      // environment.
      environment: () => Promise.reject(new Error('no disk')),
      storeSetup: () => Promise.resolve([]),
      ...known,
    }),
  )

test('a paused feature comes first, with the reason why it was paused', async () => {
  const { paused, health, app } = await view({
    health: [
      row({ area: 'kovela', operation: 'inbox' }),
      row({ area: 'ownerclan', operation: 'api', paused: true }),
      row({ paused: true }),
    ],
    pauseReasons: { 'toss.orders': 'SELF_CHECK_FAILED' },
    // A later entry of the paused feature must not explain the pause.
    entries: [entry({ code: 'MARKET_LANE_WAIT' })],
  })
  // Matching an array also fixes its length, so the healthy inbox row must not appear here. The
  // ownerclan row has no recorded reason: the reason stays undefined, and the guide falls back to
  // the one for a changed format.
  expect(paused).toMatchObject([
    {
      key: 'ownerclan.api',
      pauseReason: undefined,
      stopsAutomations: ['자동 발주', '상품 등록'],
      guide: { title: '형식 변경 감지 — 자동 처리 멈춤', who: 'kovela' },
    },
    {
      key: 'toss.orders',
      pauseReason: 'SELF_CHECK_FAILED',
      reason: '센터 화면 점검에 실패해 멈추었습니다. 다음 작업 때 저절로 다시 시도합니다.',
      guide: { title: '센터 화면 점검 실패 — 자동 처리 멈춤' },
    },
  ])
  // The inbox row stands first in the report and comes out last: rows that need attention move
  // ahead, and the two paused ones keep their order.
  expect(health.map(({ key, status }) => [key, status])).toEqual([
    ['ownerclan.api', '멈춤'],
    ['toss.orders', '멈춤'],
    ['kovela.inbox', '정상'],
  ])
  // With the environment refused, version and platform come from the report itself.
  expect(app).toEqual({ version: '1.8.0', platform: 'win32-x64' })
})

test('agents get the entries that explain something, newest first and without customers', async () => {
  const codes = Array.from({ length: 25 }, (_, index) => `CODE_${index}`)
  // 25 codes with 4 entries each make 100 entries, and each code is one second older than the one
  // before it. They are passed in reversed, so the view has to sort them itself.
  const many = codes.flatMap((code, index) =>
    Array.from({ length: 4 }, () => entry({ code, ts: NOW - index * SECOND })),
  )
  const {
    entries,
    codes: summary,
    summary: counts,
  } = await view({
    entries: [
      entry({ code: 'SUCCESS' }),
      entry({ level: 'info', code: 'NOTHING_SPECIAL' }),
      entry({ level: 'info', code: 'SUSPEND', cls: undefined, ts: NOW + 1 }),
      ...many.toReversed(),
      entry({ code: 'CODE_0', ts: NOW - HOUR, message: '01012345678 님의 주문' }),
    ],
  })
  // The 100 entries, SUSPEND and the hour-old CODE_0 make 102. SUCCESS is dropped, and so is the
  // info entry whose code has no guide.
  expect(counts.importantEntries).toBe(102)
  expect(entries[0]).toMatchObject({ code: 'SUSPEND', meaning: '컴퓨터 잠자기', who: 'wait' })
  // CODE_0 has its 4 recent entries and the hour-old one, which makes 5. The old one does not move
  // the group back, because a group stands where its newest entry is.
  expect(summary.map(({ code, count }) => [code, count]).slice(0, 3)).toEqual([
    ['SUSPEND', 1],
    ['CODE_0', 5],
    ['CODE_1', 4],
  ])
  // There are 26 different codes and 102 entries, so both lists are cut to their limits, 20 and
  // 60.
  expect(summary).toHaveLength(20)
  expect(entries).toHaveLength(60)
  // Needs a view of its own: above, the entry with the phone number is the oldest of 102 and falls
  // outside the 60 anyway, so its absence there would prove nothing.
  expect(
    JSON.stringify(await view({ entries: [entry({ message: '01012345678 님의 주문' })] })),
  ).not.toContain('01012345678')
})

test('a long list of troubles is cut to what agents read at once', async () => {
  // 38 characters repeated 8 times make 304, just over the 300 that an entry's message may have,
  // so each entry is about as long as it can get.
  const message = '토스쇼핑 주문을 가져오지 못했습니다. 다음 주기에 다시 시도합니다. '.repeat(8)
  const entries = Array.from({ length: 100 }, (_, age) => entry({ ts: NOW - age, message }))
  const whole = await view({ entries })
  expect(JSON.stringify(whole).length).toBeLessThan(25_000)
  expect(whole.entries.length).toBeGreaterThan(30)
  // The count is taken before the cut, so agents learn that there were more entries than they see.
  expect(whole.summary.importantEntries).toBe(100)
})

const setup: StoreSetupView = {
  storeId: 's',
  title: '달토끼상점',
  marketplaceType: 'naver',
  complete: false,
  ownerclanSources: [],
  steps: [
    { id: 'ownerclan', label: '오너클랜 계정 연결', state: 'done', detail: 'moonrabbit 접속 확인됨' },
    { id: 'register', label: '상품 등록 설정', state: 'todo', detail: 'A/S 전화번호를 입력하고 저장하세요.' },
  ],
}

test('forty stores that lack something leave room for the troubles, and the rest is counted', async () => {
  const label = '판매자센터 로그인'
  const detail = '로그인이 풀렸습니다. 스토어를 열어 다시 로그인하세요.'
  const steps = (['login', 'center', 'orders'] as const).map((id) => ({
    id,
    label,
    state: 'todo' as const,
    detail,
  }))
  // The 20 finished stores stand first on purpose. Only sorting can bring one with steps left to
  // the front.
  const stores = Array.from({ length: 40 }, (_, index) => ({
    ...setup,
    storeId: `01HZXCVBNMASDFGHJKLQWERT${index}`,
    complete: index < 20,
    steps: index < 20 ? [] : steps,
  }))
  // Cycling through 20 codes fills the summary by code up to its limit as well, so setup, codes
  // and entries all compete for the same room.
  const entries = Array.from({ length: 100 }, (_, age) =>
    entry({ ts: NOW - age, code: [...CODE_GUIDES.keys()][age % 20] }),
  )
  const whole = await view({ entries }, { storeSetup: () => Promise.resolve(stores) })
  expect(JSON.stringify(whole).length).toBeLessThan(25_000)
  expect(whole.entries.length).toBeGreaterThan(10)
  // Those with something left go first.
  expect(whole.storeSetup).toMatchObject({ 0: { complete: false } })
  expect(whole.storeSetupNote).toMatch(/40개 .* 20개/)
})

test('finished steps of a store are only counted, because their texts name accounts', async () => {
  // The finished step's detail names an account. The comparison below is exact, so an extra field
  // that carried this text would fail it.
  const { storeSetup } = await view({}, { storeSetup: () => Promise.resolve([setup]) })
  expect(storeSetup).toEqual([
    {
      storeId: 's',
      title: '달토끼상점',
      marketplace: 'naver',
      complete: false,
      doneSteps: 1,
      remaining: [
        { step: '상품 등록 설정', state: '할 차례', detail: 'A/S 전화번호를 입력하고 저장하세요.' },
      ],
    },
  ])
})

test('the answer does not wait for slow marketplaces, and needs none', async () => {
  const clock = fakeClock(NOW)
  // Not awaited yet: the setup never settles, so the answer can come only after the clock has been
  // moved by the full 20 seconds of the deadline.
  const answer = view({}, { clock, storeSetup: () => new Promise(() => {}) })
  await clock.advance(20 * SECOND)
  expect((await answer).storeSetup).toEqual({
    unavailable: '스토어 설정 상태를 확인하는 데 시간이 오래 걸려 이번에는 빼고 답합니다.',
  })
  const refused = await view({}, { storeSetup: () => Promise.reject(new Error('offline')) })
  expect(refused.storeSetup).toEqual({ unavailable: '스토어 설정 상태를 가져오지 못했습니다.' })
})

test('an agent hears why there are no diagnostics yet, and none after a sign-out', async () => {
  // Throws at once instead of rejecting, and its message must reach the agent unchanged as the
  // refusal.
  const starting = () => {
    throw new Error('코벨라 앱이 아직 시작 중입니다.')
  }
  expect(await callTool({ source: someSource({ diagnostics: starting }) }, 'get_diagnostics')).toEqual({
    refusal: '코벨라 앱이 아직 시작 중입니다.',
  })
  const source = someSource({ signedIn: () => false })
  expect(await callTool({ source }, 'get_diagnostics')).toEqual({
    refusal: '코벨라 앱에 로그인해야 조회할 수 있습니다.',
  })
})

// The cases cover a class name, a code in lower case with spaces around it, a name that plain
// objects inherit and that must not pass for a code, a topic id, an unknown topic, and blank
// arguments, which give the lists as if nothing had been asked.
test.each([
  [{ code: 'auth' }, { code: { cls: 'auth', who: 'user' } }],
  [{ code: ' oc_access_denied ' }, { code: { code: 'OC_ACCESS_DENIED', who: 'wait' } }],
  [{ code: 'constructor' }, { code: { found: false, classes: { length: 6 } } }],
  [{ topic: 'paused' }, { topics: [{ id: 'paused', who: 'kovela' }] }],
  [{ topic: '날씨' }, { topics: { found: false, index: { length: 14 } } }],
  [
    { code: ' ', topic: '' },
    { topics: { length: 14 }, classes: { length: 6 } },
  ],
])('guides are found without being signed in: %j', async (asked, found) => {
  const source = someSource({ signedIn: () => false })
  expect((await callTool({ source }, 'get_troubleshooting_guide', asked)).value).toMatchObject(found)
})
