import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { failures } from '../stand-ins/backend'
import { seller, st11Store } from '../stand-ins/seed'
import { journeys } from './journey'

const journey = journeys()
const SIGN_IN = 'POST /user/sign-in'

const timesGivenBack = () => journey.standIns.backend.site.calls('POST /automation/release').length
/** The backend may just be confirming the work when it is given back. Then that answer is given back, too. */
const ONCE_OR_TWICE = [1, 2]

/** The computer that does the automatic work. Only who is logged in at a marketplace gets it. */
async function owner() {
  // The last test has ended before it could give the work back.
  journey.standIns.backend.account.lease = undefined
  const data = journey.newData()
  mkdirSync(data.dataFolder)
  const login = { slotId: '1', partition: 'persist:naver-1', createdAt: 1, channelHashes: ['some store'] }
  const logins = JSON.stringify({ slots: [login], mapping: {} })
  writeFileSync(join(data.dataFolder, 'naver-sessions.json'), logins)
  const application = await journey.signedIn(data)
  await expect
    .poll(async () => journey.ask(application, 'automation.status()'))
    .toMatchObject({ data: { isOwner: true } })
  return { application, data }
}

test('a late SESSION_INVALID from before the sign-out does not sign in again', async () => {
  const { application } = await owner()
  const { backend } = journey.standIns
  // On a busy machine the sign-out takes a while to begin.
  backend.site.fail('GET /user/me', { ...failures.sessionInvalid, delayMs: 2000 })
  backend.site.fail('POST /automation/release', { ...failures.sessionInvalid, delayMs: 300 })
  backend.site.forgetCalls()

  const late = journey.ask(application, 'auth.profile()')
  await backend.site.arrived('GET /user/me')
  expect(await journey.ask(application, 'auth.signOut()')).toEqual({ ok: true })
  expect(await late).toMatchObject({ ok: false, error: { code: 'SESSION_INVALID' } })
  expect(await journey.ask(application, 'auth.restore()')).toEqual({ ok: true })
  expect(timesGivenBack()).toBeOneOf(ONCE_OR_TWICE)
  expect(backend.site.calls(SIGN_IN)).toEqual([])
})

test('the computer with the automatic work quits within seconds when the backend is out of reach', async () => {
  const { application, data } = await owner()
  const { site } = journey.standIns.backend
  site.fail('POST /automation/release', { ending: 'silence' })
  const start = performance.now()
  const quit = application.quit()
  await site.arrived('POST /automation/release')
  const arrival = performance.now()
  // An application started while the first one still quits must not end with it.
  const next = journey.launch(data)
  expect(await quit).toBe(0)
  site.clearFailures()
  expect(performance.now() - start).toBeGreaterThan(2500)
  // Other requests have 15 seconds.
  expect(performance.now() - arrival).toBeLessThan(15_000)
  expect(timesGivenBack()).toBeOneOf(ONCE_OR_TWICE)
  expect(await journey.ask(next, 'auth.restore()')).toMatchObject({ data: { email: seller.email } })
})

test('the page hears that a store lacks nothing any more when its addresses were chosen elsewhere', async () => {
  const application = await journey.signedIn()
  await journey.ask(application, 'stores.list()')
  const { storeId } = st11Store
  const addresses = { sendAddressSeq: 11, returnAddressSeq: 21, sendCloseTemplateNo: 7001 }
  const choice = { [storeId]: { ...addresses, returnFee: 2500, exchangeFee: 5000 } }
  const missing = await application.page(`new Promise((resolve) => {
    kovela.stores.onUpdated((rows) => {
      const { missingInfo } = rows.find(({ storeId }) => storeId === ${JSON.stringify(storeId)})
      if (missingInfo.length === 0) resolve(missingInfo)
    })
    kovela.app.setSettings({ st11Delivery: ${JSON.stringify(choice)} })
  })`)
  expect(missing).toEqual([])
})
