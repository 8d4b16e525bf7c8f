import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { fakeClock } from '../../base/fake-clock'
import { MarketGovernor } from './market-governor'

const MINUTE = 60_000
const HOUR = 60 * MINUTE

let folder: string
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'market-access-'))
})
afterAll(() => rmSync(folder, { recursive: true }))

function setUp(file?: string, clock = fakeClock()) {
  const logged: string[] = []
  const governor = new MarketGovernor({
    clock,
    random: () => 0,
    log: ({ level, code, message }) => logged.push(`${level} ${code} ${message}`),
  })
  governor.configure({ file })
  /** The minutes that a block costs. */
  const block = (status: number, text?: string) => {
    governor.observe('toss', status, text)
    const { until = 0 } = governor.cooldown('toss') ?? {}
    return (until - clock.now()) / MINUTE
  }
  return { clock, governor, logged, block }
}

const CLOUDFLARE = [403, 'error code: 1015'] as const

test.each<[string, [afterEnd: number, status: number, text: string | undefined, minutes: number][]]>([
  [
    'a single 429 costs little, one that follows it much',
    [
      [0, 429, undefined, 2],
      [10 * MINUTE, 429, undefined, 30],
      [20 * MINUTE, 429, undefined, 60],
      [2 * HOUR, 429, undefined, 2],
      [HOUR, ...CLOUDFLARE, 120],
      [25 * HOUR, 429, undefined, 2],
    ],
  ],
  [
    'each further block costs twice as much',
    [30, 60, 120, 240, 240].map((minutes) => [23 * HOUR, ...CLOUDFLARE, minutes]),
  ],
])('%s', async (_, blocks) => {
  const { clock, block } = setUp()
  for (const [afterEnd, status, text, minutes] of blocks) {
    await clock.advance(afterEnd)
    expect(block(status, text)).toBe(minutes)
    await clock.advance(minutes * MINUTE)
  }
})

test('during a pause nothing is sent, and further blocks do not lengthen it', async () => {
  const { clock, governor, logged, block } = setUp()
  const waiting = expect(Promise.all([governor.pace('toss'), governor.pace('toss')])).rejects.toMatchObject({
    code: 'MARKET_COOLDOWN',
    cls: 'upstream',
  })
  await clock.advance(0)
  expect(block(429)).toBe(2)
  await clock.advance(MINUTE)
  await waiting
  expect(block(...CLOUDFLARE)).toBe(1)
  await expect(governor.pace('toss')).rejects.toMatchObject({ market: 'toss' })
  await governor.pace('toss', { ignoreCooldown: true })
  await clock.advance(MINUTE)
  await governor.pace('toss')
  expect(logged).toEqual([
    'warn MARKET_COOLDOWN 토스쇼핑 차단 신호(HTTP 429) — 2분 동안 토스쇼핑 요청을 멈춤(0회째)',
    'info MARKET_COOLDOWN 토스쇼핑 요청 멈춤 끝 — 다시 보냅니다',
  ])
})

test('a pause that a person found to be over ends early, and still counts', async () => {
  const { clock, governor, logged, block } = setUp()
  expect(governor.clearCooldown('toss', '연결 확인')).toBe(false)
  block(...CLOUDFLARE)
  expect(governor.clearCooldown('toss', '연결 확인')).toBe(true)
  expect(logged.at(-1)).toBe('info MARKET_COOLDOWN 토스쇼핑 요청 멈춤 일찍 끝 — 연결 확인')
  await governor.pace('toss')
  await clock.advance(HOUR)
  expect(block(...CLOUDFLARE)).toBe(60)
})

test('pauses and logged-out accounts outlive a restart', async () => {
  const file = join(folder, 'restart.json')
  const first = setUp(file)
  first.block(...CLOUDFLARE)
  first.governor.markLoggedOut('smartstore', 'a:1')
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({
    cooldowns: {
      toss: { code: '1015', startedAt: first.clock.now(), until: first.clock.now() + 30 * MINUTE, level: 0 },
    },
    loggedOut: { 'smartstore:a:1': first.clock.now() },
  })

  const soon = setUp(file, fakeClock(first.clock.now() + 10 * MINUTE))
  await expect(soon.governor.pace('toss')).rejects.toMatchObject({ code: 'MARKET_COOLDOWN' })
  expect(soon.governor.isLoggedOut('smartstore', 'a:1')).toBe(true)

  const later = setUp(file, fakeClock(first.clock.now() + HOUR))
  await later.clock.advance(0)
  expect(later.logged).toEqual(['info MARKET_COOLDOWN 토스쇼핑 요청 멈춤 끝 — 다시 보냅니다'])
  expect(later.block(...CLOUDFLARE)).toBe(60)
})

test.each(['back', 'back, with a restart'])('no pause grows when the clock is set %s', async (how) => {
  const file = join(folder, `${how}.json`)
  const first = setUp(file)
  first.block(429)
  const earlier = first.clock.now() - 9 * HOUR
  const { clock, governor } = how === 'back' ? first : setUp(file, fakeClock(earlier))
  clock.setTime(earlier)
  await clock.advance(2 * MINUTE)
  await governor.pace('toss')
})

test('a damaged file costs only what is damaged', () => {
  const file = join(folder, 'damaged.json')
  writeFileSync(file, '{')
  expect(setUp(file).governor.isLoggedOut('toss', '1')).toBe(false)
  expect(readFileSync(file, 'utf8')).toBe('{')
  const until = Date.now() * 2
  const cooldowns = { toss: { code: '429', until }, st11: { code: '429', until, level: 1 } }
  writeFileSync(file, JSON.stringify({ cooldowns, loggedOut: { 'toss:1': 'yes', 'toss:2': 5 } }))
  const { governor } = setUp(file)
  expect([governor.cooldown('toss'), governor.cooldown('st11')?.level]).toEqual([undefined, 1])
  expect([governor.isLoggedOut('toss', '1'), governor.isLoggedOut('toss', '2')]).toEqual([false, true])
})

test('work of a logged-out account is left out until a login, and says so once an hour', async () => {
  const { clock, governor, logged } = setUp()
  let changes = 0
  governor.onChange(() => changes++)
  const skip = () => governor.skipLoggedOut('st11', '1', '주문 수집')
  expect(skip()).toBe(false)
  governor.markLoggedOut('st11', '1')
  governor.markLoggedOut('st11', '1')
  expect([skip(), skip()]).toEqual([true, true])
  await clock.advance(HOUR)
  expect(skip()).toBe(true)
  governor.markLoggedIn('st11', '1')
  governor.markLoggedIn('st11', '1')
  expect(skip()).toBe(false)
  expect(changes).toBe(2)
  const line =
    'info LOGGED_OUT_SKIP 11번가 로그아웃 계정이라 요청 없이 건너뜀: 주문 수집 (로그인하면 다시 합니다)'
  expect(logged).toEqual([line, line])
})
