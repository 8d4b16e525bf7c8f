import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { AutomationLeaseReply } from '../../../shared/market/automation-lease'
import { fakeClock } from '../../base/fake-clock'
import { AutomationLeaseManager } from '../../market/automation-lease'
import { MarketGovernor } from '../../market/traffic/market-governor'
import { returnLease } from './lease-return'
import { SignedInLife } from './signed-in'

// The second member of each life fails at its start, and keeps nobody else from starting.
beforeEach(() => void vi.spyOn(console, 'error').mockImplementation(() => {}))
afterEach(() => void vi.restoreAllMocks())

interface Options {
  installed?: boolean
  reply?: AutomationLeaseReply
  release?: () => Promise<void>
  /** Until then the backend does not tell the stores. */
  listed?: Promise<void>
  /** The computer is logged in to a store. */
  reachesStores?: boolean
  /** It was read what the seller has switched off. */
  settingsKnown?: () => boolean
}

/** One computer, whose backend answers the lease as told. */
function computer({
  installed = true,
  reply = { owner: true },
  release = async () => {},
  listed,
  reachesStores = true,
  settingsKnown,
}: Options = {}) {
  const clock = fakeClock()
  const told: string[] = []
  const tell = (what: string) => () => void told.push(what)
  const lease = new AutomationLeaseManager({
    clock,
    label: '내 PC',
    claim: async () => (told.push('claim'), reply),
    heartbeat: async () => (told.push('heartbeat'), reply),
    release: () => (told.push('release'), release()),
    ready: settingsKnown,
  })
  const governor = new MarketGovernor({ clock, random: () => 0, log: () => {} })
  const urgency: (string | undefined)[] = []
  const store = { storeId: 'one', title: '', managedBy: 'app' as const }
  const life = new SignedInLife({
    installed,
    governor,
    lease,
    openFiles: (userId) => void told.push(`files of ${userId}`),
    listStores: async () => (await listed, [store]),
    reachesStores: async () => reachesStores,
    checkLogins: async () => void told.push('check logins'),
  })
  life.add(
    {
      start: tell('collect'),
      stop: tell('stop collecting'),
      automatic: (on) => void told.push(on ? 'automatic' : 'manual'),
      slept: tell('collect soon'),
    },
    {
      start() {
        urgency.push(governor.currentPriority())
        throw new Error('broken')
      },
      resume: async (stores) => void told.push(`resume ${stores.map(({ storeId }) => storeId).join(' ')}`),
    },
    { awake: tell('poll'), refresh: tell('poll'), stop: tell('forget stores') },
  )
  const settle = () => clock.advance(0)
  return { clock, told, lease, life, governor, urgency, settle }
}

test.each([
  ['an installed copy', { installed: true }, true, ['heartbeat', 'resume one', 'check logins']],
  ['a development run', { installed: false }, true, ['heartbeat', 'resume one', 'check logins']],
  ['a renewed session', { installed: true }, false, ['heartbeat', 'resume one']],
  [
    'a computer beside the owner',
    { reply: { owner: false, ownerDeviceId: 'x' } },
    true,
    ['heartbeat', 'claim', 'check logins'],
  ],
  [
    'a computer without logins beside the owner',
    { reply: { owner: false, ownerDeviceId: 'x' }, reachesStores: false },
    true,
    ['heartbeat', 'check logins'],
  ],
])('what begins with the sign-in of %s', async (_, options, checkLogins, expected) => {
  const { told, life, lease, settle } = computer(options)
  life.start('user', checkLogins)
  // The last seller's logins would let the computer take the work of the next one.
  expect(told.slice(0, 2)).toEqual(['files of user', 'heartbeat'])
  await settle()
  const collecting = told.filter((what) => what === 'automatic' || what === 'manual').at(-1)
  expect(collecting).toBe(lease.automationOwner() ? 'automatic' : 'manual')
  expect(told.filter((what) => /claim|heartbeat|resume|check/.test(what))).toEqual(expected)
  await life.stop()
})

test('what was left unfinished goes on as soon as the settings are known', async () => {
  const known = { settings: false }
  const { clock, told, life } = computer({ settingsKnown: () => known.settings })
  life.start('user', true)
  await clock.advance(10_000)
  expect(told).not.toContain('resume one')
  known.settings = true
  await clock.advance(20_000)
  expect(told).toContain('resume one')
  await life.stop()
})

test('what lives on after a sign-in has not its urgency', async () => {
  const { life, governor, urgency } = computer()
  governor.withPriority('order', () => governor.asUser(() => life.start('user', true)))
  expect(urgency).toEqual([undefined])
  await life.stop()
})

test('a sign-out stops everything, and waits until the automatic work is given back', async () => {
  const { clock, told, life, settle } = computer()
  life.start('user', true)
  await settle()
  told.length = 0
  await life.stop()
  expect(told).toEqual(['manual', 'release', 'stop collecting', 'forget stores'])
  expect(clock.pending()).toBe(0)
  expect(life.signedIn()).toBe(false)
})

test('what one account began does not go on for the next', async () => {
  let list = () => {}
  const { told, life, settle } = computer({ listed: new Promise((resolve) => (list = resolve)) })
  life.start('first', true)
  await life.stop()
  life.start('second', true)
  list()
  await settle()
  expect(told.filter((what) => /resume|check/.test(what))).toEqual(['resume one', 'check logins'])
  await life.stop()
})

test.each([
  ['the computer with the automatic work', { owner: true }, ['collect soon', 'poll']],
  ['another one', { owner: false, ownerDeviceId: 'x' }, ['poll']],
])('after sleep %s collects soon, and all read what is new', async (_, reply, expected) => {
  const { clock, told, life, settle } = computer({ reply })
  life.start('user', true)
  await settle()
  told.length = 0
  // The lease's confirmation has run out, and nobody has said so yet.
  clock.setTime(clock.now() + 3_600_000)
  life.slept()
  life.awake()
  expect(told).toEqual(expected)
  await life.stop()
  told.length = 0
  for (const call of [life.slept, life.awake, life.refresh]) call()
  expect(told).toEqual([])
})

test('a quit waits until the automatic work is given back, for three seconds at most', async () => {
  const { clock, lease, life, settle } = computer({ release: () => new Promise<void>(() => {}) })
  life.start('user', true)
  await settle()
  const waits: Promise<unknown>[] = []
  const request = (cancelled = false) =>
    returnLease({ clock, lease })({ cancelled, cancel() {}, waitFor: (work) => void waits.push(work) })
  // Somebody still works.
  request(true)
  expect(lease.automationOwner()).toBe(true)
  request()
  request()
  expect(waits).toHaveLength(1)
  const ended = vi.fn()
  waits[0]?.catch(ended)
  await clock.advance(2999)
  expect(ended).not.toHaveBeenCalled()
  await clock.advance(1)
  expect(ended).toHaveBeenCalled()
})
