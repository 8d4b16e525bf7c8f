/*
 * Checks when `AccountPages` opens, reuses and closes an account's page, with plain objects as
 * pages and a fake clock for the idle time; the number of pages opened so far tells whether a
 * piece of work got the present one.
 */
import { expect, test } from 'vitest'
import type { WebPage } from '../../../platform/shell'
import { MINUTE } from '../../../shared/base/time'
import { fakeClock } from '../../base/fake-clock'
import { AccountPages } from './kept-page'

const slot = { slotId: 'a', partition: 'persist:a' }

function account() {
  const clock = fakeClock()
  const pages = new AccountPages({ clock, idleMs: 10 * MINUTE })
  const opened: { closed: boolean; moved?: boolean }[] = []
  const openPage = async () => {
    const state = { closed: false }
    opened.push(state)
    const page = { isDestroyed: () => state.closed, destroy: () => (state.closed = true), state }
    // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- nothing else is used
    return page as unknown as WebPage
  }
  // Looks at the page opened last. Setting `moved` on it makes `open` replace it although it is
  // not destroyed.
  const center = { enter: async () => {}, canReuse: () => opened.at(-1)?.moved !== true }
  /** Uses the page, and returns how many have been opened by then. */
  const work = (during = () => {}) =>
    pages.use(slot, async (kept) => {
      await kept.open(slot, openPage, center)
      during()
      return opened.length
    })
  return { clock, pages, opened, work }
}

test('an account keeps its page until nobody has used it for ten minutes', async () => {
  const { clock, opened, work } = account()
  await work()
  await clock.advance(9 * MINUTE)
  expect(await work()).toBe(1)
  // The use at 9 minutes cancelled the first timer and began a new one, so the page is still open
  // at 18 minutes and closes at 19.
  await clock.advance(9 * MINUTE)
  expect(opened).toEqual([{ closed: false }])
  await clock.advance(MINUTE)
  expect(opened).toEqual([{ closed: true }])
  expect(await work()).toBe(2)
})

test('a page that is no longer wanted serves its present work to the end, and no other', async () => {
  const { pages, opened, work } = account()
  await work(() => {
    // The running work counts as a user, so this only takes the page out of the map. `use` ends it
    // when the work is over.
    pages.close(slot.slotId)
    expect(opened).toEqual([{ closed: false }])
  })
  expect(opened).toEqual([{ closed: true }])
  expect(await work()).toBe(2)
  opened[1]!.moved = true
  expect(await work()).toBe(3)
  pages.closeAll()
  expect(opened.every(({ closed }) => closed)).toBe(true)
})
