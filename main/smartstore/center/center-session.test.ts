import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { SMARTSTORE_WRONG_ACCOUNT_MESSAGE } from '../../../shared/smartstore/wrong-account'
import { hanaNaver, stores } from '../../../stand-ins/seed'
import { centerSetup } from '../../../tools/testing/center-setup'
import { systemClock } from '../../base/clock'
import { configureDiagnostics } from '../../diagnostics/diag'
import { recordedLog } from '../../diagnostics/recorded-log'
import type { CenterPage } from './center-page'

const [living, camping, home] = stores
const PAGE = 'GET /o/v3/n/sale/delivery'
const CHANNELS = 'GET /api/login/channels'
const SWITCH = 'POST /api/login/change-channel'
let setup: Awaited<ReturnType<typeof centerSetup>>

beforeAll(async () => {
  setup = await centerSetup()
})
afterAll(() => setup.close())
// The order matters: failures go first, because the login check below asks the center, and the
// calls are forgotten after that check, so that its requests don't count in the next test.
afterEach(async () => {
  setup.center.clearFailures()
  setup.login.open = false
  configureDiagnostics()
  // Undoes the case that marks the account as logged out, which would otherwise stop the tests
  // after it.
  setup.governor.markLoggedIn('smartstore', slotOf(living).slotId)
  // The cases that end in `MARKET_COOLDOWN` would otherwise hold up the work of later tests.
  setup.governor.clearCooldown('smartstore', 'test')
  // Counts for the next half minute, so that what a test breaks is met by the work itself.
  setup.accounts.invalidateLoginChecks()
  await setup.accounts.checkStatus(living.storeId)
  setup.rest()
  setup.center.forgetCalls()
  // Also an assertion about the test that has just run: work that failed or timed out must have
  // given its account back.
  expect(setup.accounts.lock.isBusy()).toBe(false)
})

const slotOf = ({ storeId }: { storeId: string }) => {
  const slot = setup.accounts.slots.get(storeId)
  if (slot === undefined) throw new Error(`${storeId} has no account`)
  return slot
}

/** Names the store by what only the center's work page tells. */
const merchant = (page: CenterPage) =>
  page.centerCall(
    `fetch('/o/v3/n/sale/delivery', { headers: { accept: 'text/html' } }).then((answer) => answer.text()).then((text) => /merchantNo\\D*(\\d+)/.exec(text)[1])`,
  )
const merchantOf = (store: (typeof stores)[number]) =>
  setup.account(store.naver.naverId).channels.find(({ accountId }) => accountId === store.naverAccountId)
    ?.merchantNo

// Starts three stores at once with two batches each, which makes six turns. A store that kept its
// account for both batches would show up twice among the first three turns, and the two halves
// would differ.
test('stores of one account that are worked on together each read their own data', async () => {
  const turns: string[] = []
  const read = (store: (typeof stores)[number]) =>
    setup.withCenterSession(store.storeId, async ({ run, accountId }) => {
      const batch = () =>
        run((page) => {
          // Noted inside the task, so the list has the order in which batches really ran and not
          // the order in which they were asked for.
          turns.push(accountId)
          return merchant(page)
        })
      // The second batch is asked for after the first has ended. From the second one on, `run`
      // yields to other work before it queues.
      return [await batch(), await batch()]
    })
  const found = await Promise.all([living, camping, home].map(read))
  expect(found).toEqual([living, camping, home].map((store) => [merchantOf(store), merchantOf(store)]))
  // Each gave the others their turn between its two batches. The stores of one account share a page.
  expect(turns.slice(0, 3).toSorted()).toEqual(turns.slice(3).toSorted())
  // `merchant` fetches the same route that loads the page. Six batches make six fetches, and the
  // other two calls are the page loads, one for each of the two accounts.
  expect(setup.center.calls(PAGE)).toHaveLength(2 + 6)
})

// These stores must be turned away before a page is loaded. The task would resolve with `ran`, so
// a rejection with the right message shows that it was stopped earlier.
test.each<{ when: string; arrange: () => unknown; message: string; storeId?: string }>([
  { when: 'unknown', arrange: () => {}, storeId: 'nobody', message: '스토어를 찾을 수 없습니다.' },
  {
    when: 'known to be logged out',
    arrange: () => setup.governor.markLoggedOut('smartstore', slotOf(living).slotId),
    message: '스마트스토어 로그인이 필요합니다.',
  },
  {
    when: 'being logged in',
    arrange: () => (setup.login.open = true),
    message: '로그인 창이 열려 있습니다.',
  },
  {
    when: 'not reached',
    // The check made after the previous test still counts, so it has to be invalidated. Otherwise
    // the failing route would not be asked.
    arrange: () => {
      setup.accounts.invalidateLoginChecks()
      setup.center.fail('GET /api/login/init', { status: 500 })
    },
    message: '스마트스토어센터가 응답하지 않습니다. 잠시 후 다시 시도하세요.',
  },
])('a store that is $when opens no page', async ({ arrange, storeId = living.storeId, message }) => {
  arrange()
  const work = setup.withCenterSession(storeId, ({ run }) => run(async () => 'ran'))
  await expect(work).rejects.toThrow(message)
  expect(setup.center.calls(PAGE)).toEqual([])
})

// Each row breaks one step on the way to a chosen store: the list of channels, the switch or the
// page itself. The errors are matched partially, so a row names just the fields that matter to it.
test.each<{ route: string; failure: Parameters<typeof setup.center.fail>[1]; error: object }>([
  {
    route: CHANNELS,
    failure: { change: (channels) => channels.slice(1) },
    error: { message: SMARTSTORE_WRONG_ACCOUNT_MESSAGE },
  },
  {
    route: SWITCH,
    failure: { status: 204 },
    error: { message: '스마트스토어센터가 응답하지 않습니다. 잠시 후 다시 시도하세요.' },
  },
  { route: SWITCH, failure: { status: 429 }, error: { code: 'MARKET_COOLDOWN' } },
  {
    route: CHANNELS,
    failure: { change: ([channel]) => [{ ...channel, roleNo: null }] },
    error: { code: 'CONTRACT_CHANGED', operation: 'account' },
  },
  { route: CHANNELS, failure: { body: '<html>' }, error: { code: 'CONTRACT_CHANGED', shape: 'non-json' } },
  { route: CHANNELS, failure: { status: 401, body: {} }, error: { code: 'LOGIN_STATUS' } },
  {
    route: PAGE,
    failure: { status: 302, headers: { location: 'https://accounts.commerce.naver.com/login' } },
    error: { code: 'LOGGED_OUT' },
  },
  { route: PAGE, failure: { status: 403, body: 'error code: 1015' }, error: { code: 'MARKET_COOLDOWN' } },
])(
  'nothing is done for a store that the center does not choose: $error',
  async ({ route, failure, error }) => {
    // The center is asked for its channels when it has refused the one that is known.
    if (route === CHANNELS) setup.center.fail(SWITCH, { status: 400, times: 1 })
    // For the rows about the list, the switch is refused once and no more. What ends the work is
    // then the broken list and not a second refusal.
    setup.center.fail(route, failure)
    let page: CenterPage | undefined
    const work = setup.withCenterSession(living.storeId, ({ run }) =>
      run(async (given) => {
        page = given
      }),
    )
    await expect(work).rejects.toMatchObject(error)
    // The task is the one place that sets `page`, so this shows that it was not called. A task
    // that had started could already have changed something in the wrong store.
    expect(page).toBeUndefined()
  },
)

// The first work gets by with the channel known from the login check and doesn't ask for the list.
// The second has its switch refused, reads the list once and then switches successfully, because
// the refusal is planted for one time.
test('a store whose channel has changed since the login check is found in the list', async () => {
  const work = () => setup.withCenterSession(living.storeId, ({ run }) => run(merchant))
  expect(await work()).toBe(merchantOf(living))
  expect(setup.center.calls(CHANNELS)).toEqual([])
  setup.rest()
  setup.center.fail(SWITCH, { status: 400, times: 1 })
  expect(await work()).toBe(merchantOf(living))
  expect(setup.center.calls(CHANNELS)).toHaveLength(1)
})

// Pins how `request` sorts answers. An empty body is a valid answer and gives undefined, 503
// counts as `upstream`, 400 and 404 as `business`, and a good status with HTML as `drift` with
// status 0. The same 404 on the list of channels is a changed contract instead.
test.each<{ path: string; failure: Parameters<typeof setup.center.fail>[1]; outcome: object | undefined }>([
  { path: '/api/login/init', failure: { body: '' }, outcome: undefined },
  {
    path: '/api/login/init',
    failure: { status: 503, body: '<html>' },
    outcome: { message: 'HTTP 503', status: 503, response: {}, cls: 'upstream' },
  },
  {
    path: '/api/login/init',
    failure: { status: 400, body: { code: 'NO' } },
    outcome: { status: 400, response: { code: 'NO' }, cls: 'business' },
  },
  {
    path: '/api/login/init',
    failure: { status: 404 },
    outcome: { status: 404, cls: 'business' },
  },
  {
    path: '/api/login/init',
    failure: { body: '<html>' },
    outcome: { message: 'JSON 응답 형식 오류', status: 0, cls: 'drift' },
  },
  {
    path: '/api/login/channels',
    failure: { status: 404 },
    outcome: { code: 'CONTRACT_CHANGED', status: 404 },
  },
])('an answer of the center arrives as it is, or as why there is none: %j', async (example) => {
  const { path, failure, outcome } = example
  const answer = setup.withCenterSession(living.storeId, ({ run }) =>
    run((page) => {
      // Planted inside the task, because getting the page ready may use these routes too. Planted
      // earlier, the failure could end the opening instead of reaching `request`.
      setup.center.fail(`GET ${path}`, failure)
      return page.request(path)
    }),
  )
  // Partial match: fields that a row leaves out, such as the message of a plain 404, are not
  // checked.
  if (outcome) await expect(answer).rejects.toMatchObject(outcome)
  else expect(await answer).toBeUndefined()
})

test('a page that does not load gives the account back in time', async () => {
  // No answer comes, so the limit of 300 ms in the job has to end the loading. The check of the
  // lock in `afterEach` then shows that the account is free again.
  setup.center.fail(PAGE, { ending: 'silence' })
  const job = { label: 'test', priority: 'order', limitMs: 300, tooLong: '너무 늦음' } as const
  const loading = setup.access.work(living.storeId, job, async () => {})
  await expect(loading).rejects.toThrow('너무 늦음')
})

test('a script that was given up on sends nothing once another store has the account', async () => {
  const search = '/api/search/address/addressWithZipCode'
  // The script waits 500 ms before it fetches, but its caller gives up after 100 ms. The fetch
  // would thus fall about 400 ms into the next store's turn, which lasts 700 ms and so covers that
  // moment.
  const script = `new Promise((resolve) => setTimeout(resolve, 500)).then(() => fetch('${search}'))`
  await setup.withCenterSession(living.storeId, async ({ run }) => {
    await run((page) => page.centerCall(script, { limitMs: 100 }).catch(() => {}))
    // Another session can be opened here because the account is held for a batch and not for the
    // whole work. Inside the `run` above, it would have to wait for the batch that contains it.
    await setup.withCenterSession(camping.storeId, (other) => other.run(() => systemClock.sleep(700)))
    expect(setup.center.calls(`GET ${search}`)).toEqual([])
    // Giving up on the script must not spoil the store's later batches.
    expect(await run((page) => merchant(page))).toBe(merchantOf(living))
  })
})

// Ends the session twice during one work, and both batches must still read the right store. In the
// second half the page keeps redirecting to the login, which a renewal can't cure, so the work
// must fail instead of renewing without end.
test('a session of the center that has just ended costs no work, and is renewed once', async () => {
  const end = () => setup.center.events.get('center-session-ends')?.run({ naverId: hanaNaver.naverId })
  await setup.withCenterSession(living.storeId, async ({ run }) => {
    // Before the page is loaded, and while it is kept.
    for (let batch = 0; batch < 2; batch++) {
      end()
      // A session ends after minutes without work. By then the store is chosen anew.
      setup.accounts.countOpening(slotOf(living))
      expect(await run(merchant)).toBe(merchantOf(living))
    }
  })
  setup.rest()
  setup.center.fail(PAGE, { status: 302, headers: { location: 'https://accounts.commerce.naver.com/login' } })
  // The batches above loaded and fetched the same route, so their calls must not be counted below.
  setup.center.forgetCalls()
  const work = setup.withCenterSession(living.storeId, ({ run }) => run(merchant))
  await expect(work).rejects.toMatchObject({ code: 'LOGGED_OUT' })
  // One load, and one more after the renewal. A third would mean that it was renewed again.
  expect(setup.center.calls(PAGE)).toHaveLength(2)
})

// The account's new session works for its first store, not for `camping`. The number read at the
// end could therefore be that of another store, and the work has to reject even though the account
// is logged in again.
test('a session that a login check has renewed answers for another store, so nothing of it is used', async () => {
  const work = setup.withCenterSession(camping.storeId, ({ run }) =>
    run(async (page) => {
      setup.center.events.get('center-session-ends')?.run({ naverId: camping.naver.naverId })
      // Without this the earlier check would still count, and the session would not be renewed
      // during the batch.
      setup.accounts.invalidateLoginChecks()
      expect(await setup.accounts.checkStatus(living.storeId)).toMatchObject({ state: 'logged-in' })
      return merchant(page)
    }),
  )
  await expect(work).rejects.toMatchObject({ code: 'LOGGED_OUT' })
})

// First lets the center work for `camping`, then plants a switch that answers without switching.
// Work for `living` must be refused although the switch itself reported no failure.
test('no product is changed while the center stays with another store, whatever it answers', async () => {
  const work = (store: (typeof stores)[number]) =>
    setup.withCenterSession(store.storeId, ({ run }) => run(merchant))
  await work(camping)
  setup.center.fail(SWITCH, { body: {} })
  await expect(work(living)).rejects.toMatchObject({ code: 'CENTER_CHANNEL' })
  // Also when the list of products tells nothing.
  setup.center.fail('POST /api/products/list/search', { body: { content: [], total: 0 } })
  const job = { label: 'test', priority: 'order' } as const
  // Asks for the number of `camping` while the list of products is empty. The missing information
  // must not let `living` pass afterwards.
  await setup.access.work(camping.storeId, job, (page) => page.merchantNo())
  await expect(work(living)).rejects.toMatchObject({ code: 'CENTER_CHANNEL' })
  setup.center.clearFailures()
  // The refusal doesn't stick: as soon as the center switches again, the same work succeeds.
  expect(await work(living)).toBe(merchantOf(living))
})

// The work throws while its batch is still on the way to a page. `centerSessions` marks the work
// as over in its `finally`, and the batch looks at that mark before it calls its task.
test('a batch that is left behind by its work opens nothing any more', async () => {
  const pages: CenterPage[] = []
  let left: Promise<unknown> | undefined
  const work = setup.withCenterSession(living.storeId, async ({ run }) => {
    // Deliberately not awaited, so that the batch outlives the work. The promise is kept to check
    // its rejection below.
    left = run(async (page) => pages.push(page))
    throw new Error('given up')
  })
  await expect(work).rejects.toThrow('given up')
  await expect(left).rejects.toThrow()
  expect(pages).toEqual([])
})

// A turn holds the account across several pages, unlike `run`, which lets others in between
// batches. It gets its page when `onPage` is called, so a turn that never calls it sends nothing
// to the center.
test('several pages of one turn have the account to themselves, and a turn without work opens none', async () => {
  const job = { label: 'test', priority: 'order' } as const
  expect(await setup.access.turn(living.storeId, job, async () => 'nothing to do')).toBe('nothing to do')
  expect(setup.center.calls()).toEqual([])

  const order: string[] = []
  const note = (name: string) => async () => void order.push(name)
  const twice = setup.access.turn(living.storeId, job, async (onPage) => {
    await onPage({}, note('first'))
    await onPage({}, note('second'))
  })
  // The turn is started first, so the other store's work waits in line. If the account were freed
  // between the two pages, `other store` could land in the middle.
  await Promise.all([twice, setup.access.work(camping.storeId, job, note('other store'))])
  expect(order).toEqual(['first', 'second', 'other store'])
})

// Two kinds of trouble: a failed look at the page's assets must not cost the work its result and
// is just logged, while a page that is lost during the work rejects with a message in the seller's
// language.
test('what goes wrong around the work is told in words for the seller, or only logged', async () => {
  const log = recordedLog()
  setup.look.observeAssets = () => Promise.reject(new Error('The script did not end in time.'))
  const job = { label: 'test', priority: 'order' } as const
  expect(await setup.access.work(living.storeId, job, async () => 'done')).toBe('done')
  expect(log).toContainEqual(expect.objectContaining({ code: 'CHECK_UNAVAILABLE' }))
  // Stops the planted rejection, so that the second half meets the lost page alone.
  setup.look.observeAssets = async () => false

  const lost = setup.access.work(living.storeId, job, ({ page }) => {
    page.destroy()
    return page.run('1')
  })
  await expect(lost).rejects.toMatchObject({ message: '센터에 연결할 수 없습니다.' })
})
