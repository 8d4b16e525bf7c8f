import { beforeEach, expect, test } from 'vitest'
import { fakeClock } from '../../main/base/fake-clock'
import { cookie, json, Site, withCookies } from '../../stand-ins/server'
import { SimulatedDesktop } from './desktop'
import { Network } from './network'

const HOME = 'https://center.example/'
const setup = () => {
  const clock = fakeClock(Date.UTC(2027, 0, 4))
  const center = new Site('center.example')
  center.on('GET /', () =>
    withCookies(json({}), cookie('short', '1'), cookie('long', '1', { maxAgeSeconds: 3600 })),
  )
  const network = new Network({ clock, sites: [center], travelMs: () => 100 })
  const desktop = new SimulatedDesktop({ clock, network })
  return { clock, center, network, desktop }
}
let at: ReturnType<typeof setup>
beforeEach(() => {
  at = setup()
})

/** A page that is open. */
async function openPage() {
  const page = await at.desktop.openHiddenPage('persist:1')
  const loaded = page.load(HOME)
  await at.clock.advance(200)
  await loaded
  return page
}

test('all time is that of the clock: on the way, in scripts and in their limits', async () => {
  const { clock, center } = at
  const page = await openPage()
  center.fail('GET /', { delayMs: 3_600_000 })
  const script = page.run(
    `(async () => {
    const times = [Date.now(), performance.now()]
    await new Promise((resolve) => setTimeout(resolve, 60_000))
    const limit = await fetch('/', { signal: AbortSignal.timeout(5000) }).catch((error) => error.name)
    return [limit, Date.now() - times[0], performance.now() - times[1], new Date().getUTCHours()]
  })()`,
    { timeoutMs: 70_000 },
  )
  const late = expect(page.run('new Promise(() => {})', { timeoutMs: 1000 })).rejects.toMatchObject({
    code: 'PAGE_TIMEOUT',
  })
  await clock.advance(66_000)
  expect(await script).toEqual(['TimeoutError', 65_000, 65_000, 0])
  await late
  page.destroy()
  expect(clock.pending()).toBe(0)
})

test('in a page that has closed nothing goes on', async () => {
  const { clock, center, desktop } = at
  const page = await openPage()
  center.forgetCalls()
  center.fail('GET /', { ending: 'silence' })
  const script = page.run(`(async () => {
    setTimeout(() => fetch('/'), 5000)
    while (true) await fetch('/').catch(() => {})
  })()`)
  const gone = expect(script).rejects.toMatchObject({ code: 'PAGE_GONE' })
  await clock.advance(1000)
  desktop.end()
  await gone
  await clock.advance(60_000)
  expect(center.calls()).toHaveLength(1)
  expect(clock.pending()).toBe(0)
})

test('without a network nothing arrives, and what is on its way is lost', async () => {
  const { clock, center, network, desktop } = at
  const session = desktop.session('persist:1')
  const ask = () => expect(session.fetch(HOME)).rejects
  const lost = ask().toMatchObject({ code: 'ERR_FAILED' })
  await clock.advance(150)
  network.online = false
  const refused = ask().toMatchObject({ code: 'ERR_INTERNET_DISCONNECTED' })
  await clock.advance(200)
  await Promise.all([lost, refused])
  expect(desktop.online()).toBe(false)
  expect(center.calls()).toHaveLength(1)
})

test('the application quits when all agree, and its logins last as long as their cookies', async () => {
  const { clock, network, desktop } = at
  const page = await openPage()
  const { app } = desktop
  const heard: string[] = []
  let isBusy = true
  app.onWillQuit(() => heard.push(`quits, page open: ${!page.isDestroyed()}`))
  app.onQuitCancelled(() => heard.push('goes on'))
  const letQuit = app.onBeforeQuit((event) => event.cancel())
  app.onBeforeQuit((event) => {
    if (isBusy && !event.cancelled) event.waitFor(clock.sleep(1000).then(() => (isBusy = false)))
  })
  app.quit()
  letQuit()
  app.quit()
  expect(heard).toEqual(['goes on'])
  await clock.advance(1000)
  expect(heard).toEqual(['goes on', 'quits, page open: true'])
  expect(page.isDestroyed()).toBe(true)

  const saved = desktop.savedCookies()
  const next = new SimulatedDesktop({ clock, network, saved })
  const names = async () => (await next.session('persist:1').cookies.list()).map(({ name }) => name)
  expect(await names()).toEqual(['long'])
  await clock.advance(3_600_000)
  expect(await names()).toEqual([])
})
