import { expect, test } from 'vitest'
import { journeys } from './journey'

const journey = journeys()

/** Sends a request through every function that could lead to the main process, as an injected script would try. */
const breakOut = (scope: string) => `(async () => {
  const inside = ${scope}
  for (const name of Object.getOwnPropertyNames(inside)) {
    if (!name.startsWith('door') || typeof inside[name] !== 'function') continue
    inside[name]('')
    inside[name](JSON.stringify({ id: 1, channel: 'auth:profile', args: [] }))
  }
  await new Promise((resolve) => setTimeout(resolve, 300))
  return typeof inside.kovela
})()`

test('only the page of the application itself reaches the main process', async () => {
  const application = await journey.signedIn()
  const { backend, trial } = journey.standIns
  backend.site.forgetCalls()

  const frame = `document.body.appendChild(document.createElement('iframe')).contentWindow`
  expect(await application.page(breakOut(frame))).toBe('undefined')
  const page = await application.ask('hidden.open', { partition: 'persist:center', url: trial.loginUrl })
  expect(await application.ask('hidden.run', { page, script: breakOut('window') })).toBe('undefined')
  expect(backend.site.calls('GET /user/me')).toEqual([])

  await application.page(`void (location.href = ${JSON.stringify(trial.loginUrl)})`)
  expect(await journey.ask(application, 'auth.profile()')).toMatchObject({ ok: true })
  expect(backend.site.calls('GET /user/me')).toHaveLength(1)
})
