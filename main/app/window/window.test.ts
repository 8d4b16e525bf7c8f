import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { AppWindow, WindowEvent } from '../../../platform/shell'
import { fakeClock } from '../../base/fake-clock'
import { HiddenRelaunch } from './hidden-relaunch'
import { TrayIcon } from './tray'
import { buildRealChromeUA } from './ua'
import { WindowPlace } from './window-state'

let folder: string
let file: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kovela-window-'))
  file = join(folder, 'state')
})
afterEach(() => rmSync(folder, { recursive: true }))

function movedWindow() {
  const listeners = new Map<WindowEvent, () => void>()
  const state = { x: 0, minimized: false }
  const window = {
    on: (event: WindowEvent, listener: () => void) => void listeners.set(event, listener),
    isMinimized: () => state.minimized,
    isMaximized: () => true,
    normalBounds: () => ({ x: state.x, y: -5, width: 1000, height: 700 }),
  }
  return {
    // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- as much of it as is used here
    window: window as unknown as AppWindow,
    tell: (event: WindowEvent, change: Partial<typeof state> = {}) => {
      Object.assign(state, change)
      listeners.get(event)?.()
    },
  }
}

test('the place of the window is kept once it stands still, and when it closes', async () => {
  const clock = fakeClock()
  const place = new WindowPlace({ file, clock })
  const saved = () => place.loadWindowState().x
  const { window, tell } = movedWindow()
  place.rememberWindowState(window)
  for (let x = 1; x <= 10; x++) {
    tell('move', { x })
    await clock.advance(20)
  }
  expect(saved()).toBeUndefined()
  await clock.advance(250)
  expect(place.loadWindowState()).toMatchObject({ x: 10, y: -5, width: 1000, height: 700, maximized: true })
  tell('move', { x: 20 })
  tell('closed')
  expect(saved()).toBe(20)
  tell('move', { x: 30, minimized: true })
  tell('closed')
  expect(saved()).toBe(20)
  expect(clock.pending()).toBe(0)
})

test.each(['{', '{"x":1}', '{"x":"1","y":1,"width":1000,"height":700}', 'null'])(
  'a window state of %s gives a usable window',
  (content) => {
    writeFileSync(file, content)
    const { x, width, height, maximized } = new WindowPlace({ file, clock: fakeClock() }).loadWindowState()
    expect([x, width, height, maximized]).toEqual([undefined, 1280, 800, false])
  },
)

test('a window stays hidden over a restart that nobody saw, for a quarter of an hour', async () => {
  const clock = fakeClock()
  let visible = true
  const relaunch = new HiddenRelaunch({ file, clock, windowVisible: () => visible })
  relaunch.markHiddenRelaunch()
  expect(relaunch.consumeHiddenRelaunch()).toBe(false)
  visible = false
  relaunch.markHiddenRelaunch()
  expect(readFileSync(file, 'utf8')).toBe(String(clock.now()))
  await clock.advance(14 * 60_000)
  expect([relaunch.consumeHiddenRelaunch(), relaunch.consumeHiddenRelaunch()]).toEqual([true, false])
  relaunch.markHiddenRelaunch()
  await clock.advance(16 * 60_000)
  expect(relaunch.consumeHiddenRelaunch()).toBe(false)
})

test('the tray tells what waits for the seller', () => {
  const tray = { setTooltip: vi.fn(), setTitle: vi.fn(), destroy() {} }
  const badge = vi.fn()
  const shell = {
    tray: { available: () => true, create: () => tray },
    notices: { available: () => true, show: () => undefined },
  }
  const nothing = () => {}
  const icon = new TrayIcon({ shell, icon: '', quit: nothing, showWindow: nothing, collect: nothing, badge })
  icon.create()
  const shown = () => [tray.setTooltip, tray.setTitle, badge].map(({ mock }) => mock.lastCall?.at(0))
  icon.updateInquiryBadge(3)
  expect(shown()).toEqual(['코벨라 · 미답변 문의 3건', '3', 3])
  icon.updateManualTaskBadge(2)
  expect(shown()).toEqual(['코벨라 · 미답변 문의 3건 · 할 일 2건', '5', 5])
  icon.updateInquiryBadge(0)
  icon.updateManualTaskBadge(0)
  expect(shown()).toEqual(['코벨라', '', 0])
})

test.each([
  ['win32', 'Windows NT 10.0; Win64; x64'],
  ['darwin', 'Macintosh; Intel Mac OS X 10_15_7'],
  ['linux', 'X11; Linux x86_64'],
] as const)('on %s the browser is an ordinary one', (platform, system) => {
  expect(buildRealChromeUA(platform)('139.0.7258.66')).toBe(
    `Mozilla/5.0 (${system}) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/139.0.7258.66 Safari/537.36`,
  )
})
