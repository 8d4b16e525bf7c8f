import { expect, test } from 'vitest'
import type { DiagLogInput } from '../../../shared/diagnostics/log-record'
import { fakeClock } from '../../base/fake-clock'
import { type LaneNeeds, type LanePriority, MarketGovernor, type RunOptions } from './market-governor'

const SECOND = 1000
const MINUTE = 60 * SECOND

function setUp() {
  const clock = fakeClock()
  const logged: DiagLogInput[] = []
  const governor = new MarketGovernor({ clock, random: () => 0.5, log: (entry) => logged.push(entry) })
  const started: string[] = []
  /** A job of one second, or of two units with a boundary between them. */
  const job = (
    label: string,
    priority: LanePriority,
    { lasts = SECOND, units = 1, ...options }: RunOptions & { lasts?: number; units?: number } = {},
  ) =>
    governor.run(
      'smartstore',
      priority,
      label,
      async () => {
        started.push(label)
        await clock.sleep(lasts)
        if (units === 1) return
        await governor.yieldUnit()
        started.push(`${label} goes on`)
      },
      options,
    )
  return { clock, governor, logged, started, job }
}

const slot = (name?: string): LaneNeeds => ({ kind: 'naver-center', slot: name })

test('the most urgent job is next, then the one a person waits for, then the first to come', async () => {
  const { clock, governor, started, job } = setUp()
  const jobs = [
    job('running', 'maintenance'),
    job('product', 'product'),
    job('later product', 'product'),
    governor.asUser(() => job("person's product", 'product')),
    job('order', 'order'),
    job('inquiry', 'inquiry'),
  ]
  await clock.advance(6 * SECOND)
  await Promise.all(jobs)
  expect(started).toEqual(['running', 'order', 'inquiry', "person's product", 'product', 'later product'])
  expect(clock.pending()).toBe(0)
})

test('two kinds of work that take turns keep no other away', async () => {
  const { clock, governor, started, job } = setUp()
  const lasts = 10 * SECOND
  const all = async (kind: LanePriority) => {
    for (let store = 0; store < 40; store++) await job(kind, kind, { lasts })
  }
  const rounds = [all('order'), all('inquiry')]
  const own = governor.asUser(() => job("person's product", 'product'))
  const catalog = job('catalog', 'product')
  await clock.advance(MINUTE / 2)
  void governor.asUser(() => job("person's order", 'order'))
  await clock.advance(MINUTE)
  expect(started.indexOf("person's product")).toBeLessThan(4)
  expect(started.indexOf("person's order")).toBeLessThan(5)
  expect(started.indexOf('catalog')).toBeGreaterThan(started.indexOf("person's order"))
  await clock.advance(14 * MINUTE)
  await Promise.all([...rounds, own, catalog])
})

test('short product work soon comes between two of many urgent jobs, and a long list after minutes', async () => {
  const { clock, started, job } = setUp()
  const one = async (kind: LanePriority, lasts: number, times: number) => {
    for (let time = 0; time < times; time++) await job(kind, kind, { lasts })
  }
  const work = [one('order', MINUTE, 6), one('product', SECOND, 4), one('maintenance', 5 * MINUTE, 1)]
  await clock.advance(12 * MINUTE)
  await Promise.all(work)
  const first = 'order product order product order product order product order'
  expect(started.join(' ')).toBe(`${first} maintenance order`)
})

test('what a job starts shares its lane and its priority, until the job has ended', async () => {
  const { clock, governor, started, job } = setUp()
  const outer = governor.run('smartstore', 'order', 'outer', async () => {
    clock.after(3 * SECOND, () => void job('left behind', 'order'))
    await Promise.all([job('a', 'product'), job('b', 'product')])
    expect(governor.currentPriority()).toBe('order')
    governor.detached(() => void job('detached', 'order'))
  })
  const next = job('next', 'inquiry', { lasts: 5 * SECOND })
  await clock.advance(SECOND)
  expect(started).toEqual(['a', 'b', 'detached'])
  await clock.advance(3 * SECOND)
  expect(started).toEqual(['a', 'b', 'detached', 'next'])
  await clock.advance(5 * SECOND)
  await Promise.all([outer, next])
  expect(started.at(-1)).toBe('left behind')
})

test.each<[string, boolean, LanePriority, RunOptions, RunOptions?]>([
  ['an order', true, 'order', {}],
  ["a person's product work", true, 'product', { user: true }],
  ['other product work', false, 'product', {}],
  ["a person's product work, before that of a person,", false, 'product', { user: true }, { user: true }],
  ['an order of another slot', true, 'order', { needs: slot('2') }, { needs: slot('1') }],
  ['an order of the same slot', false, 'order', { needs: slot('1') }, { needs: slot('1') }],
  ['an order of all slots', false, 'order', { needs: slot() }, { needs: slot('1') }],
  ['an order, before work on all slots,', false, 'order', { needs: slot('1') }, { needs: slot() }],
  ['an order that may need every lock', false, 'order', {}, { needs: slot('1') }],
  ['an order with another kind of lock', true, 'order', { needs: { kind: 'other' } }, { needs: slot('1') }],
])('at the boundary of a unit %s goes first: %s', async (_, goesFirst, priority, waiting, running) => {
  const { clock, started, job } = setUp()
  const jobs = [
    job('product', 'product', { units: 2, ...running }),
    job('later', 'product', { needs: slot('3') }),
    job('waiter', priority, waiting),
  ]
  await clock.advance(10 * SECOND)
  await Promise.all(jobs)
  expect(started.slice(0, 2)).toEqual(['product', goesFirst ? 'waiter' : 'product goes on'])
  // Whoever let others go first is next.
  expect(started.indexOf('product goes on')).toBeLessThan(started.indexOf('later'))
})

test.each<[LanePriority, boolean, number]>([
  ['product', false, 3500],
  ['maintenance', false, 3500],
  ['product', true, 0],
  ['order', false, 0],
])('%s work (of a person: %s) pauses %i ms between its units', async (priority, user, pause) => {
  const { clock, governor } = setUp()
  const start = clock.now()
  const done = governor.run(
    'toss',
    priority,
    'work',
    async () => {
      await governor.yieldUnit()
      return clock.now() - start
    },
    { user },
  )
  await clock.advance(5 * SECOND)
  expect(await done).toBe(pause)
})

test('a job that waits for something else lets urgent ones go first meanwhile', async () => {
  const { clock, governor, started, job } = setUp()
  const waiting = governor.run('smartstore', 'product', 'waits', async () => {
    const picture = await governor.givingWay(clock.sleep(5 * SECOND).then(() => 'picture'))
    started.push(picture)
  })
  const jobs = [waiting, job('another product', 'product'), job('order', 'order')]
  await clock.advance(1.1 * SECOND)
  expect(started).toEqual(['order'])
  await clock.advance(6 * SECOND)
  await Promise.all(jobs)
  expect(started).toEqual(['order', 'picture', 'another product'])
  expect(clock.pending()).toBe(0)
})

test('while a job has stepped back, none of its parallel branches goes on', async () => {
  const { clock, governor, started, job } = setUp()
  const branches = governor.run('smartstore', 'product', 'two at a time', () =>
    Promise.all(
      [1, 2].map(async (seconds) => {
        await clock.sleep(seconds * SECOND)
        await governor.giveWay()
        started.push(`branch ${seconds}`)
      }),
    ),
  )
  const jobs = [branches, job('order', 'order', { units: 4 })]
  await clock.advance(10 * SECOND)
  await Promise.all(jobs)
  expect(started.slice(-2)).toEqual(['branch 1', 'branch 2'])
  expect(clock.pending()).toBe(0)
})

test('a job that has waited too long to go on ends with all its branches', async () => {
  const { clock, governor, job } = setUp()
  const branch = () => expect(governor.giveWay()).rejects.toMatchObject({ code: 'MARKET_LANE_WAIT' })
  const branches = governor.run('smartstore', 'product', 'two at a time', async () => {
    await clock.sleep(SECOND)
    await Promise.all([branch(), branch()])
  })
  const jobs = [branches, job('order', 'order', { lasts: 20 * MINUTE })]
  await clock.advance(21 * MINUTE)
  await Promise.all(jobs)
})

test('nobody gets the lane only to wait for a lock of a job that waits for the lane', async () => {
  const { clock, started, job } = setUp()
  const jobs = [
    job('paused', 'product', { units: 2, needs: slot('1') }),
    job('urgent', 'order', { needs: slot('2') }),
  ]
  await clock.advance(4.6 * SECOND)
  jobs.push(job('needs the lock', 'order', { needs: slot('1') }))
  await clock.advance(5 * SECOND)
  await Promise.all(jobs)
  expect(started).toEqual(['paused', 'urgent', 'paused goes on', 'needs the lock'])
})

test('a job that fails while a branch of it lets others go first leaves the lane free', async () => {
  const { clock, governor, started, job } = setUp()
  let branch: Promise<void> | undefined
  const failed = governor.run('smartstore', 'product', 'fails', async () => {
    branch = governor.yieldUnit()
    await clock.sleep(4 * SECOND)
    throw new Error('no such product')
  })
  const outcome = expect(failed).rejects.toThrow('no such product')
  const urgent = job('urgent', 'order')
  await clock.advance(5 * SECOND)
  await Promise.all([outcome, branch, urgent])
  await Promise.all([job('next', 'order'), clock.advance(SECOND)])
  expect(started).toEqual(['urgent', 'next'])
})

test('a long wait is logged, and ends after ten minutes', async () => {
  const { clock, logged, started, job } = setUp()
  const jobs = [
    job('주문 수집', 'order', { lasts: 75 * SECOND }),
    job('문의', 'order', { lasts: 20 * MINUTE }),
  ]
  const outcome = expect(job('발주확인', 'order')).rejects.toMatchObject({ code: 'MARKET_LANE_WAIT' })
  await clock.advance(30 * MINUTE)
  await Promise.all([...jobs, outcome])
  expect(started).toEqual(['주문 수집', '문의'])
  expect(logged.map(({ level, message }) => `${level} ${message}`)).toEqual([
    'warn 스마트스토어 작업 차례를 1분 넘게 기다리는 중: 문의 (진행 중: 주문 수집)',
    'warn 스마트스토어 작업 차례를 1분 넘게 기다리는 중: 발주확인 (진행 중: 주문 수집)',
    'info 스마트스토어 작업 차례를 75초 기다린 뒤 시작: 문의',
    'warn 스마트스토어 작업 차례를 10분 기다리다 포기했습니다(발주확인, 진행 중: 문의). 다음 주기에 다시 합니다.',
  ])
})

test('requests keep their distance and the limit of a minute', async () => {
  const { clock, governor } = setUp()
  const start = clock.now()
  const sent: number[] = []
  const requests = Array.from({ length: 70 }, () =>
    governor.pace('smartstore').then(() => sent.push(clock.now() - start)),
  )
  await clock.advance(2 * MINUTE)
  await Promise.all(requests)
  expect(sent.slice(0, 3)).toEqual([0, 750, 1500])
  expect(sent[60]).toBe(MINUTE)
})

test('a clock that is set back by hours holds up no request for longer than a minute', async () => {
  const { clock, governor } = setUp()
  governor.configure({ pace: { toss: { gapMs: [0, 0], perMinute: 3 } } })
  await Promise.all([1, 2, 3].map(() => governor.pace('toss')))
  clock.setTime(clock.now() - 300 * MINUTE)
  const requests = Promise.all([1, 2, 3].map(() => governor.pace('toss')))
  await clock.advance(MINUTE)
  await requests
})
