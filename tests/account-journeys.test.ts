import { expect, test } from 'vitest'
import { failures } from '../stand-ins/backend'
import { seller } from '../stand-ins/seed'
import { journeys } from './journey'

const journey = journeys()
const SIGN_IN = 'POST /user/sign-in'

test('a late SESSION_INVALID from before the sign-out does not sign in again', async () => {
  const application = await journey.signedIn()
  const { backend } = journey.standIns
  const refusal = { ...failures.sessionInvalid, delayMs: 300 }
  backend.site.fail('GET /user/me', refusal)
  backend.site.fail('POST /automation/release', refusal)
  backend.site.forgetCalls()

  const late = journey.ask(application, 'auth.profile()')
  await backend.site.arrived('GET /user/me')
  expect(await journey.ask(application, 'auth.signOut()')).toEqual({ ok: true })
  expect(await late).toMatchObject({ ok: false, error: { code: 'SESSION_INVALID' } })
  expect(await journey.ask(application, 'auth.restore()')).toEqual({ ok: true })
  expect(backend.site.calls('POST /automation/release')).toHaveLength(1)
  expect(backend.site.calls(SIGN_IN)).toEqual([])
})

test('the computer with the automatic work quits within seconds when the backend is out of reach', async () => {
  const data = journey.newData()
  const application = await journey.signedIn(data)
  const { site } = journey.standIns.backend
  await expect
    .poll(async () => journey.ask(application, 'automation.status()'))
    .toMatchObject({ data: { isOwner: true } })
  site.fail('POST /automation/release', { ending: 'silence' })
  const start = performance.now()
  const quit = application.quit()
  await site.arrived('POST /automation/release')
  // An application started while the first one still quits must not end with it.
  const next = journey.launch(data)
  expect(await quit).toBe(0)
  site.clearFailures()
  const took = performance.now() - start
  expect(took).toBeGreaterThan(2500)
  // Other requests have 15 seconds.
  expect(took).toBeLessThan(15_000)
  expect(site.calls('POST /automation/release')).toHaveLength(1)
  expect(await journey.ask(next, 'auth.restore()')).toMatchObject({ data: { email: seller.email } })
})
