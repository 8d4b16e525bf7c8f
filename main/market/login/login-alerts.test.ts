import { expect, test } from 'vitest'
import type { LoginAlertsSnapshot } from '../../../shared/market/login-alerts'
import { fakeClock } from '../../base/fake-clock'
import { LoginAlerts, buildLoginAlerts } from './login-alerts'
import type { LoginContinueItem, LoginContinueSnapshot } from './renewal/login-continue'
import type { LoginStoreRow } from './login-targets'

const idle: LoginContinueSnapshot = {
  running: false,
  pending: [],
  items: [],
  ownerclan: [],
  ownerclanBalance: [],
}
const rows: LoginStoreRow[] = [
  { storeId: 't1', title: '토스점', marketplaceType: 'toss', slotId: 'T' },
  { storeId: 'n1', title: '첫째', marketplaceType: 'naver', slotId: 'N' },
  { storeId: 'n2', title: '', marketplaceType: 'naver', slotId: 'N' },
  { storeId: 'n3', title: '새 가게', marketplaceType: 'naver' },
]
const inputs = {
  stores: () => rows,
  isLoggedOut: () => true,
  hasLogin: () => true,
  cooldown: (): undefined => {},
  twoFactor: () => false,
  wrongPassword: () => false,
  loginContinue: () => idle,
}
const pause = { code: '1015', startedAt: 1, until: 9, level: 0 }

test('one card an account, one a blocked marketplace that has stores, and those of the supplier', () => {
  const { cards } = buildLoginAlerts({
    ...inputs,
    isLoggedOut: (area) => area === 'smartstore' || area === 'toss',
    cooldown: (area) => (area === 'toss' ? undefined : pause),
    twoFactor: (market, slotId, storeIds) => market === 'toss' && slotId === 'T' && storeIds[0] === 't1',
    loginContinue: () => ({
      ...idle,
      ownerclan: [{ storeId: 'n1', title: '첫째', message: '비밀번호' }],
      ownerclanBalance: [{ storeId: 'n2', title: '', since: 1 }],
    }),
  })
  expect(cards).toEqual([
    {
      kind: 'logged-out',
      key: 'naver:N',
      market: 'naver',
      storeId: 'n1',
      storeIds: ['n1', 'n2'],
      stores: ['첫째', 'n2'],
    },
    {
      kind: 'two-factor',
      key: 'toss:T',
      market: 'toss',
      storeId: 't1',
      storeIds: ['t1'],
      stores: ['토스점'],
    },
    {
      kind: 'blocked',
      key: 'blocked:naver',
      market: 'naver',
      stores: ['첫째', 'n2', '새 가게'],
      code: '1015',
      until: 9,
    },
    { kind: 'ownerclan', key: 'ownerclan:n1', storeId: 'n1', stores: ['첫째'] },
    { kind: 'ownerclan-balance', key: 'ownerclan-balance:n2', storeId: 'n2', stores: ['n2'] },
  ])
})

test.each<[string, boolean, LoginContinueItem['state'][], object | undefined]>([
  ['the login that is open', true, ['done', 'active', 'waiting'], { current: 2, total: 3 }],
  ['the next one', true, ['done', 'skipped', 'waiting'], { current: 3, total: 3 }],
  ['the last one', true, ['done', 'skipped'], { current: 2, total: 2 }],
  ['nothing', false, ['active'], undefined],
])('the progress tells %s', (_what, running, states, progress) => {
  const items = states.map((state) => ({ key: 'k', label: 'l', state }))
  expect(
    buildLoginAlerts({ ...inputs, loginContinue: () => ({ ...idle, running, items }) }).progress,
  ).toEqual(progress)
})

test('many changes in a row send the cards once, and only when they are others', async () => {
  const clock = fakeClock()
  const published: LoginAlertsSnapshot[] = []
  let stores: LoginStoreRow[] = []
  const alerts = new LoginAlerts({
    ...inputs,
    clock,
    stores: () => stores,
    publish: (snapshot) => published.push(snapshot),
  })
  alerts.changed()
  alerts.changed()
  expect(published).toEqual([])
  await clock.advance(0)
  alerts.changed()
  await clock.advance(0)
  expect(published).toEqual([{ cards: [] }])
  stores = rows
  alerts.changed()
  await clock.advance(0)
  expect(published.map(({ cards }) => cards.length)).toEqual([0, 2])
})
