import { expect, test } from 'vitest'
import type { BrowserSession, Cookie } from '../../../platform/shell'
import { Emitter } from '../../base/events'
import { fakeClock } from '../../base/fake-clock'
import { NaverPartition, naverLoginScreen } from './partition'

const cookie = (name: string, domain: string, more: Partial<Cookie> = {}): Cookie => ({
  name,
  value: 'x',
  domain,
  hostOnly: false,
  path: '/',
  secure: true,
  httpOnly: true,
  ...more,
})

function partition(present: Cookie[] = []) {
  const clock = fakeClock(1_700_000_000_000)
  const changes = new Emitter<{ cookie: Cookie; removed: boolean }>()
  const done: string[] = []
  const session = {
    cookies: {
      onChanged: changes.on,
      list: async () => present,
      async set({ name, domain, value, expires }: Cookie) {
        await clock.sleep(100)
        done.push(`${name} ${domain} ${value || 'gone'} ${expires}`)
      },
      flush: async () => void done.push('flushed'),
    },
    clear: async () => void done.push('cleared'),
  }
  // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- what a partition uses of a session
  const naver = new NaverPartition(session as Partial<BrowserSession> as BrowserSession, clock)
  return { naver, clock, done, set: (set: Cookie, removed = false) => changes.emit({ cookie: set, removed }) }
}

test('keeps the Naver login for 30 days, and nothing of it comes back after it was cleared', async () => {
  const { naver, clock, done, set } = partition()
  set(cookie('NID_AUT', 'naver.com'))
  set(cookie('NSI', 'smartstore.naver.com'))
  set(cookie('host', 'sell.smartstore.naver.com', { hostOnly: true }))
  set(cookie('other', 'notnaver.com'))
  set(cookie('long', 'naver.com', { expires: 1_800_000_000 }))
  set(cookie('NID_SES', 'naver.com'), true)
  const cleared = naver.clear()
  await clock.advance(100)
  await cleared
  expect(done).toEqual(['NID_AUT naver.com x 1702592000', 'cleared'])
})

test("ends the center's own session only", async () => {
  const { naver, clock, done } = partition([
    cookie('NSI', 'naver.com'),
    cookie('NSI', 'smartstore.naver.com'),
    cookie('NSI', 'smartstore.naver.com', { hostOnly: true }),
    cookie('NSI', 'sell.smartstore.naver.com', { hostOnly: true }),
  ])
  const ended = naver.endCenterSession()
  await clock.advance(100)
  await ended
  expect(done).toEqual(['NSI smartstore.naver.com gone 1', 'NSI sell.smartstore.naver.com gone 1'])
})

test.each([
  ['https://sell.smartstore.naver.com/#/home/dashboard', 'app'],
  ['https://accounts.commerce.naver.com/login?url=x', 'login'],
  ['https://accounts.commerce.naver.com/two-step', 'two-factor'],
  ['https://nid.naver.com/nidlogin.login?x', 'login'],
  ['https://nid.naver.com/oauth2.0/authorize?x', 'login'],
  ['https://nid.naver.com/login/ext/deviceConfirm', 'two-factor'],
  ['http://sell.smartstore.naver.com/', 'login'],
  ['https://evilnaver.com/', 'login'],
  ['about:blank', 'login'],
  ['', 'login'],
])('%s shows %s', (url, screen) => expect(naverLoginScreen(url)).toBe(screen))
