import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { QuitEvent } from '../../shell'
import { ApplicationLife } from './application-life'

let steps: string[]
let endBrowser: () => Promise<void>
let life: ApplicationLife

beforeEach(() => {
  steps = []
  endBrowser = async () => void steps.push('browser')
  life = new ApplicationLife({
    dataFolder: '/nowhere',
    version: '1.2.3',
    packaged: false,
    browserVersion: () => '156',
    endBrowser: () => endBrowser(),
    exit: () => void steps.push('exit'),
  })
})
afterEach(() => {
  life.release()
  vi.useRealTimers()
})

const listener = (name: string) => (event: QuitEvent) =>
  void steps.push(event.cancelled ? `${name} held` : name)

test('every quit request asks all listeners in order; once none holds it, the application ends once', async () => {
  let hold = true
  life.onBeforeQuit(listener('collector'))
  life.onBeforeQuit(() => {
    throw new Error('This listener is broken.')
  })
  const broken = vi.spyOn(console, 'error').mockImplementation(() => {})
  life.onBeforeQuit(listener('tray'))
  life.onBeforeQuit(
    (event) => {
      steps.push('lease')
      if (!hold) return
      hold = false
      event.cancel()
      // Asks again when its work is done, which is at once here.
      life.quit()
    },
    { first: true },
  )
  life.onBeforeQuit(listener('updater'), { first: true })
  life.onWillQuit(() => void steps.push('will quit'))

  life.quit()
  expect(steps).toEqual(['updater', 'lease', 'collector held', 'tray held'])
  steps.length = 0
  await expect.poll(() => steps).toContain('exit')
  life.quit()
  life.allWindowsClosed()
  expect(steps).toEqual(['updater', 'lease', 'collector', 'tray', 'will quit', 'browser', 'exit'])
  expect(broken).toHaveBeenCalledTimes(2)
})

test('a quit that waits for work goes on by itself, and once', async () => {
  let done = () => {}
  let waits = true
  life.onBeforeQuit((event) => {
    if (waits) event.waitFor(new Promise<void>((resolve) => (done = resolve)))
    waits = false
  })
  life.onBeforeQuit(listener('tray'))
  life.quit()
  life.quit()
  await new Promise(setImmediate)
  expect(steps).toEqual(['tray held'])
  done()
  await expect.poll(() => steps).toEqual(['tray held', 'tray', 'browser', 'exit'])
})

test('a signal to end is a quit request like any other', () => {
  life.onBeforeQuit((event) => {
    steps.push('asked')
    event.cancel()
  })
  process.emit('SIGTERM')
  process.emit('SIGTERM')
  expect(steps).toEqual(['asked', 'asked'])
})

test('a browser that does not end, or fails, cannot keep the application', async () => {
  vi.useFakeTimers()
  endBrowser = () => new Promise(() => {})
  life.quit()
  await vi.advanceTimersByTimeAsync(9_000)
  expect(steps).toEqual([])
  await vi.advanceTimersByTimeAsync(1_000)
  expect(steps).toEqual(['exit'])
})
