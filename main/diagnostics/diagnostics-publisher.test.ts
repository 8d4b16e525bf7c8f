/*
 * Runs the publisher on a fake clock, with an emitter and a hand-made snapshot in place of the
 * log, and checks which notices come out. Each step changes the snapshot first, then emits a
 * change, then advances the clock, because the publisher reads the snapshot when its delay ends
 * and not when the change arrives.
 */
import { expect, test, vi } from 'vitest'
import type { DiagnosticsSnapshot, HealthRow } from '../../shared/diagnostics/log-record'
import { HOUR } from '../../shared/base/time'
import type { LocalNotice } from '../../shared/notices/notice-record'
import { Emitter } from '../base/events'
import { fakeClock } from '../base/fake-clock'
import { DiagnosticsPublisher } from './diagnostics-publisher'

const NOTHING = { entries: [], contractChecks: [], centerAssets: {}, pauseReasons: {} }

test('each capability that is paused is news once, also when the inbox fails', async () => {
  const clock = fakeClock()
  const changed = new Emitter()
  let health: HealthRow[] = []
  const notices: string[] = []
  const notice = (batch: LocalNotice[]) => {
    notices.push(...batch.map(({ notificationId }) => notificationId))
    // On a full disk the notice fails and is logged, which must not start it again.
    changed.emit()
    // The ids are noted and a change is emitted before this throws, so the publisher has to cope
    // with a failure and a new request to publish at once.
    throw new Error('ENOSPC')
  }
  const stray = vi.spyOn(console, 'error').mockImplementation(() => {})
  const show = vi.fn()
  const publisher = new DiagnosticsPublisher({
    clock,
    diagnostics: { subscribe: changed.on, snapshot: () => ({ ...NOTHING, health }) },
    notice,
    show,
  })
  const paused = (operation: string, lastFailureAt: number): HealthRow => ({
    area: 'toss',
    operation,
    failures24h: 1,
    paused: true,
    lastFailureAt,
  })
  const publish = async (rows: HealthRow[]) => {
    health = rows
    for (let entry = 0; entry < 10; entry++) changed.emit()
    await clock.advance(1000)
  }
  await publish([paused('orders', 5), paused('claims', 6)])
  expect(notices).toEqual(['diagnostics:toss.orders:5', 'diagnostics:toss.claims:6'])
  // The ten changes join the publish that the constructor had already planned. The failing notice
  // asks for one more, which finds nothing new to tell.
  expect(show.mock.calls.length).toBeLessThan(4)
  await publish([paused('orders', 7)])
  await publish([])
  await publish([paused('orders', 9)])
  // The failure at 7 brings no notice, because `orders` was still paused and the time is not part
  // of what the publisher remembers. The empty list makes it forget the pause, so the one at 9 is
  // news again.
  expect(notices.slice(2)).toEqual(['diagnostics:toss.orders:9'])
  publisher.stop()
  expect(clock.pending()).toBe(0)
  stray.mockRestore()
})

test('the seller hears no alarm of a pause, until the work was tried again in vain', async () => {
  const clock = fakeClock()
  const changed = new Emitter()
  const row = {
    area: 'toss',
    operation: 'orders',
    failures24h: 1,
    paused: true,
    lastFailureAt: 5,
    rest: { until: HOUR, isLong: false },
  }
  let snapshot: DiagnosticsSnapshot = {
    ...NOTHING,
    health: [row],
    pauseReasons: { 'toss.orders': 'NO_DATA' },
  }
  const titles: string[] = []
  const publisher = new DiagnosticsPublisher({
    clock,
    diagnostics: { subscribe: changed.on, snapshot: () => snapshot },
    notice: (batch) => void titles.push(...batch.map(({ title }) => title)),
    show() {},
  })
  await clock.advance(1000)
  // A lasting pause needs both a long rest and a reason other than `NO_DATA`. The remembered sign
  // goes from `toss.orders false` to `toss.orders true`, so a second notice goes out although the
  // pause did not end in between.
  snapshot = {
    ...snapshot,
    health: [{ ...row, lastFailureAt: 9, rest: { until: 3 * HOUR, isLong: true } }],
    pauseReasons: { 'toss.orders': 'CONTRACT_CHANGED' },
  }
  changed.emit()
  await clock.advance(1000)
  expect(titles).toEqual(['자동 처리 일시 중지', '자동 처리 중지 · 진단 확인 필요'])
  publisher.stop()
})
