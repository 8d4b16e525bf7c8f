import { afterEach, expect, test } from 'vitest'
import { simulatedPages } from '../../../tools/simulated/pages'
import { governedLoad, governedScript } from './governed-page'
import { unpacedGovernor } from './unpaced-governor'

const governor = unpacedGovernor()
const setup = simulatedPages({
  '/': { body: 'here' },
  '/forbidden': { status: 403, body: 'only for sellers' },
  '/blocked': { status: 403, body: '<h1>error code: 1020</h1>' },
  '/too-many': { status: 429, body: 'slow down' },
  '/too-many-empty': { status: 429 },
})
afterEach(() => governor.clearCooldown('toss', 'test'))

async function load(path: string) {
  const page = await setup.openPage()
  const loaded = governedLoad(governor, 'toss', page, () => page.load(setup.site + path))
  return { page, loaded }
}

test.each([
  ['/', undefined],
  ['/forbidden', undefined],
  ['/blocked', '1020'],
  ['/too-many', '429'],
  // The browser calls this load failed; the block says more.
  ['/too-many-empty', '429'],
])('a loaded page is ready for paced requests, or a block: %s', async (path, code) => {
  const { page, loaded } = await load(path)
  if (code === undefined) {
    await loaded
    expect(await page.run('fetch === __kovelaPacedFetch')).toBe(true)
  } else {
    await expect(loaded).rejects.toMatchObject({ code: 'MARKET_COOLDOWN', cooldown: { code } })
    const asked = setup.requests.length
    await expect((await load('/')).loaded).rejects.toMatchObject({ code: 'MARKET_COOLDOWN' })
    expect(setup.requests).toHaveLength(asked)
  }
  page.destroy()
})

test('a block that a script meets leaves its answer alone and stops the next one', async () => {
  const { page, loaded } = await load('/')
  await loaded
  const ask = () =>
    governedScript(governor, 'toss', page, () =>
      page.run("fetch('/too-many').then((answer) => answer.text())"),
    )
  expect(await ask()).toBe('slow down')
  await expect(ask()).rejects.toMatchObject({ code: 'MARKET_COOLDOWN' })
})

test('a page that goes away tells its own failure', async () => {
  const { page, loaded } = await load('/never-answers')
  const outcome = expect(loaded).rejects.toMatchObject({ name: 'PageError' })
  page.destroy()
  await outcome
})
