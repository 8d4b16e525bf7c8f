import { expect, test } from 'vitest'
import { pageScript } from '../main/base/page-script'
import { simulatedPages } from '../tools/simulated/pages'
import text from './request-queue?text'

const requestQueue = pageScript<typeof import('./request-queue')>(text)
const GAP = 150
const BLOCK = `error code: 1015${'.'.repeat(30_000)}`

const numbered = ['/1', '/2', '/3', '/4'].map((path) => [path, { body: 'ok' }])
const setup = simulatedPages({
  '/': { body: 'here' },
  ...Object.fromEntries(numbered),
  '/forbidden': { status: 403, body: BLOCK },
  '/too-many': { status: 429, body: 'slow down' },
})

async function openPage() {
  const page = await setup.openPage()
  await page.load(setup.site)
  await page.run(`(() => {
    const send = fetch
    globalThis.sent = []
    globalThis.fetch = (...request) => {
      sent.push(performance.now())
      return send(...request)
    }
  })()`)
  return page
}

const begin = 'globalThis.began = performance.now()'
/** How long after `begin` each request left the page, in gaps. */
const sentAfter = `sent.map((time) => (time - began) / ${GAP})`
/** Counts how often a request waits for its turn, which on a busy machine its delay does not tell. */
const countTurns = `(() => {
  let { last } = __kovelaPace
  globalThis.turns = 0
  Object.defineProperty(__kovelaPace, 'last', { get: () => last, set: (time) => void (last = time, turns++) })
})()`

test('the page sends its requests one gap apart, in the order of the calls', async () => {
  const page = await openPage()
  await page.run(requestQueue.call('queueRequests', 60_000))
  // Once more: the new gap holds, and nothing waits twice.
  await page.run(requestQueue.call('queueRequests', GAP))
  await page.run(countTurns)
  await page.run(`${begin}; Promise.all(['/1', '/2', '/3'].map((path) => fetch(path)))`)
  expect(await page.run('turns')).toBe(3)
  await page.run(`new Promise((resolve) => setTimeout(resolve, ${GAP}))`)
  await page.run(`fetch('/4')`)
  const sent = await page.run<number[]>(sentAfter)
  expect(setup.requests.slice(-4)).toEqual(['/1', '/2', '/3', '/4'])
  expect(sent[1]).toBeGreaterThan(0.95)
  expect(sent[2]).toBeGreaterThan(1.95)
  page.destroy()
})

test('our requests go before those that the page itself has sent earlier', async () => {
  const page = await openPage()
  await page.run(requestQueue.call('queueRequests', GAP))
  await page.run(`${begin}; (async () => {
    const own = ['/1', '/2', '/3'].map((path) => fetch(path))
    await fetch('/4', { priority: 'high' })
    await Promise.all(own)
  })()`)
  expect(setup.requests.slice(-4)).toEqual(['/1', '/4', '/2', '/3'])
  const sent = await page.run<number[]>(sentAfter)
  expect(sent[1]).toBeGreaterThan(0.95)
  page.destroy()
})

test('a request that is given up in the queue is never sent', async () => {
  const page = await openPage()
  await page.run(requestQueue.call('queueRequests', 60_000))
  const outcome = await page.run(`(async () => {
    await fetch('/1')
    const failure = (signal) => fetch('/2', { signal }).catch(({ name }) => name)
    return [await failure(AbortSignal.timeout(20)), await failure(AbortSignal.abort())]
  })()`)
  expect(outcome).toEqual(['TimeoutError', 'AbortError'])
  expect(setup.requests.at(-1)).toBe('/1')
  page.destroy()
})

test('what may be a block is noted, and the page reads its answers whole', async () => {
  const page = await openPage()
  await page.run(requestQueue.call('queueRequests', 0))
  const read = (path: string) =>
    page.run<string>(`fetch('${path}', { priority: 'high' }).then((answer) => answer.text())`)
  expect(await read('/forbidden')).toBe(BLOCK)
  expect(await page.run(requestQueue.call('takeBlock'))).toEqual({
    status: 403,
    text: BLOCK.slice(0, 20_000),
  })
  expect(await read('/too-many')).toBe('slow down')
  // The next request doesn't hide it.
  await read('/forbidden')
  expect(await page.run(requestQueue.call('takeBlock'))).toEqual({ status: 429, text: '' })
  expect(await page.run(requestQueue.call('takeBlock'))).toBeUndefined()
  page.destroy()
})

test('after a 429 the page sends nothing of its own for a while', async () => {
  const page = await openPage()
  await page.run(requestQueue.call('queueRequests', 0))
  await page.run(`(async () => {
    await fetch('/too-many')
    fetch('/1')
    await new Promise((resolve) => setTimeout(resolve, ${GAP}))
    await fetch('/2', { priority: 'high' })
  })()`)
  expect(setup.requests.slice(-2)).toEqual(['/too-many', '/2'])
  page.destroy()
})

test.each([
  ['before', `globalThis.__kovelaRawFetch = fetch.bind(globalThis)`, ''],
  ['after', '', `globalThis.__kovelaRawFetch = fetch`],
])(
  'requests whose answers nobody checks wait in the same queue, when that was set up %s it',
  async (_, before, after) => {
    const page = await openPage()
    await page.run(`${before};0`)
    await page.run(requestQueue.call('queueRequests', GAP))
    await page.run(`${after};0`)
    await page.run(requestQueue.call('queueRequests', GAP))
    await page.run(countTurns)
    await page.run(`${begin}; Promise.all([fetch('/1'), __kovelaRawFetch('/2'), fetch('/3')])`)
    const sent = await page.run<number[]>(sentAfter)
    expect(sent[1]).toBeGreaterThan(0.95)
    expect(sent[2]).toBeGreaterThan(1.95)
    expect(await page.run('turns')).toBe(3)
    page.destroy()
  },
)

test('a request past the queue goes out at once, and the next one keeps its distance', async () => {
  const page = await openPage()
  await page.run(requestQueue.call('queueRequests', 600_000))
  await page.run(`fetch('/1')`)
  await page.run(`${begin}; ${requestQueue.call('fetchPastQueue', '/2')}.then(() => 0)`)
  await page.run(requestQueue.call('queueRequests', GAP))
  await page.run(`fetch('/3')`)
  const sent = await page.run<number[]>(sentAfter)
  expect(sent[2]).toBeGreaterThan(0.95)
  page.destroy()
})
