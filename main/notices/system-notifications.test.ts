import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { SECOND } from '../../shared/base/time'
import { Emitter } from '../base/events'
import { fakeClock } from '../base/fake-clock'
import type { StateFile } from '../base/state-file'
import { type PopupNotice, SystemNotifications } from './system-notifications'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'popups-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

function open(clock = fakeClock(), file: StateFile = join(folder, 'system-notifications.json')) {
  const shown: string[] = []
  const settings = { on: true, refused: '' }
  const queue = new SystemNotifications({
    clock,
    file,
    enabled: () => settings.on,
    allows: ({ type }) => type !== settings.refused,
    storeTitle: () => '달토끼상점',
    show: ({ title, body, page, orders }) =>
      void shown.push([title, body, page, ...orders].filter(Boolean).join(' | ')),
  })
  const offer = (...ids: string[]) =>
    queue.enqueue(
      ids.map((id) => ({
        notificationId: id,
        title: id,
        body: '본문',
        storeId: 's',
        type: 'order',
        page: 'new',
      })),
    )
  return { clock, queue, settings, shown, offer }
}

test('popups come 30 seconds apart, and what came in between is one of them, also over a restart', async () => {
  const { clock, queue, shown, offer } = open()
  offer('a', 'a')
  await clock.advance(10 * SECOND)
  offer('b')
  await clock.advance(10 * SECOND)
  offer('c', 'a')
  queue.stop()
  const later = open(clock)
  later.offer('b', 'd')
  await clock.advance(9 * SECOND)
  expect([shown, later.shown]).toEqual([['a | 달토끼상점 · 본문 | new'], []])
  await clock.advance(SECOND)
  expect(later.shown).toEqual(['알림 3건 · b | 달토끼상점 · 본문 | new'])
  // Somebody has set the clock back: the next one does not wait for years.
  clock.setTime(1_000_000)
  later.offer('e')
  await clock.advance(SECOND)
  expect(later.shown).toHaveLength(2)
})

test('what the seller does not want to see is never shown later', async () => {
  const { clock, queue, settings, shown, offer } = open()
  offer('first')
  await clock.advance(SECOND)
  offer('waits')
  settings.refused = 'order'
  queue.settingsChanged()
  settings.refused = ''
  settings.on = false
  offer('while off')
  settings.on = true
  queue.settingsChanged()
  offer('waits', 'while off')
  await clock.advance(60 * SECOND)
  expect(shown).toHaveLength(1)
})

test('one popup of several orders leads to these, and one that tells of other things too to all notices', async () => {
  const { clock, queue, shown } = open()
  const next = async (...notices: Partial<PopupNotice>[]) => {
    queue.enqueue(
      notices.map((notice) => ({ notificationId: `${Math.random()}`, title: 't', body: 'b', ...notice })),
    )
    await clock.advance(30 * SECOND)
    return shown.at(-1)
  }
  const [fresh, missing] = [{ page: 'new', order: '1' } as const, { page: 'oc-missing', order: '2' } as const]
  expect(await next(fresh, fresh)).toBe('알림 2건 · t | b | new | 1')
  expect(await next(missing, missing)).toBe('알림 2건 · t | b | oc-missing | 2')
  expect(await next(missing, fresh)).toBe('알림 2건 · t | b | new | 2 | 1')
  const asked = { page: 'inquiries' } as const
  expect(await next(fresh, asked)).toBe('알림 2건 · t | b | 1')
  expect(await next(asked, asked)).toBe('알림 2건 · t | b | inquiries')
})

test('what a seller was not shown yet waits for them, and nobody else sees it', async () => {
  const changed = new Emitter()
  const file = { path: join(folder, 'hana.json'), onChanged: changed.on }
  const { clock, shown, offer } = open(undefined, file)
  const signIn = async (name: string) => {
    file.path = join(folder, `${name}.json`)
    changed.emit()
    await clock.advance(60 * SECOND)
    return shown.splice(0)
  }
  offer('first')
  await clock.advance(SECOND)
  offer('second')
  shown.length = 0
  expect(await signIn('dori')).toEqual([])
  expect(await signIn('hana')).toEqual(['second | 달토끼상점 · 본문 | new'])
})
