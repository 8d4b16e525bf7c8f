import { expect, onTestFinished, test, vi } from 'vitest'
import { standInSmartstore } from '.'
import { hanaNaver } from '../seed'
import { INIT, likeAPage, testCaller } from './test-caller'

const { center, account, logIn, protection } = standInSmartstore()
const [living] = account(hanaNaver.naverId).channels
const CHANNELS = '/api/login/channels'

test('a session begins only when a page asks for it, and ends with its cookie', async () => {
  const ask = testCaller(center, logIn(hanaNaver.naverId))
  await ask('GET', '/')
  expect(await ask('GET', CHANNELS)).toMatchObject({ code: 'UNAUTHORIZED' })
  expect(await ask('GET', INIT)).toMatchObject({ channelName: living?.channelName })
  expect(await ask('GET', CHANNELS)).toHaveLength(2)
  center.events.get('center-session-ends')?.run({ naverId: hanaNaver.naverId })
  expect(await ask('GET', INIT)).toMatchObject({ code: 'UNAUTHORIZED' })
})

test.each([
  ['no page', 'GET', CHANNELS, { referer: '' }],
  ['any type of answer', 'GET', CHANNELS, { accept: '*/*' }],
  ['no part of the center', 'GET', '/api/login/init?needLoginInfoForAngular=true', {}],
  ['no page to return to', 'POST', '/api/login/change-channel?roleNo=7001001&channelNo=500600701', {}],
  ['part of an address book', 'GET', '/api/addressbook?_action=getList&accountNo=100200301&page=0', {}],
  ['no kind of report', 'GET', '/api/v1/seller-insight/store-analytics/filter', {}],
])('the center refuses a call that names %s', async (_what, method, path, headers) => {
  const ask = testCaller(center, logIn(hanaNaver.naverId))
  await ask('GET', INIT)
  expect(await ask(method, path, {}, { ...likeAPage, ...headers })).toMatchObject({ code: 'BAD_REQUEST' })
})

test('whoever sends faster than allowed is refused for a while', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const ask = testCaller(center, logIn(hanaNaver.naverId))
  await ask('GET', INIT)
  protection.limit = { calls: 3, withinMs: 200 }
  vi.advanceTimersByTime(250)
  const burst = await Promise.all([1, 2, 3, 4].map(() => ask('GET', CHANNELS)))
  expect(burst.map((answer) => Array.isArray(answer))).toEqual([true, true, true, false])
  vi.advanceTimersByTime(250)
  expect(await ask('GET', CHANNELS)).toHaveLength(2)
})
