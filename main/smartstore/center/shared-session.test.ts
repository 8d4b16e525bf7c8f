/*
 * Checks to which store `SharedSession` returns the account after hidden work. A small object
 * plays the center: borrowing and giving back change its `now`, and the cases interfere before,
 * during or after the work. Each case ends with `giveBack` and compares `now` with the store that
 * the person should see.
 */
import { expect, test } from 'vitest'
import { SharedSession } from './shared-session'

/** An account with the stores `first`, `second` and `third`, whose center a person has opened for the second one. */
function openCenter() {
  const center = { now: 'second' as string | undefined, renewals: 0, isDown: false }
  const choose = async (accountId: string | undefined) => {
    if (center.isDown) throw new Error('HTTP 500')
    center.now = accountId
  }
  const session = new SharedSession({
    chosen: 'second',
    worksFor: async () => center.now,
    choose,
    renewals: () => center.renewals,
  })
  // The choice is made inside `borrow`, so the session learns of the work before the center
  // changes.
  return { center, session, work: (store: string) => session.borrow(store, () => choose(store)) }
}
type Setup = ReturnType<typeof openCenter>

/**
 * A new session starts with the first store. The raised count is what sets this apart from a
 * person who chose `first`: with it the center goes back to `second`, without it `first` stays.
 */
const renew = (center: Setup['center']) =>
  Object.assign(center, { now: 'first', renewals: center.renewals + 1 })

test.each<{ when: string; happens: (setup: Setup) => unknown; after: string }>([
  { when: 'after work for another store', happens: ({ work }) => work('third'), after: 'second' },
  {
    when: 'after work for several stores, the last of which could not be chosen',
    // The failed choice leaves the center at `first`, which is borrowed and not the person's
    // choice, so `second` must come back.
    async happens({ center, work }) {
      await work('first')
      center.isDown = true
      await expect(work('third')).rejects.toThrow('HTTP 500')
      center.isDown = false
    },
    after: 'second',
  },
  {
    when: 'chosen in the center during the work',
    async happens({ center, work }) {
      await work('third')
      center.now = 'first'
    },
    after: 'first',
  },
  {
    when: 'chosen in the center before the work',
    async happens({ center, work }) {
      center.now = 'first'
      await work('third')
    },
    after: 'first',
  },
  {
    when: 'when a login check has renewed the session before the work',
    async happens({ center, work }) {
      renew(center)
      await work('third')
    },
    after: 'second',
  },
  {
    when: 'when a login check has renewed the session during the work',
    async happens({ center, work }) {
      await work('second')
      renew(center)
    },
    after: 'second',
  },
  {
    when: 'loaded anew during the work',
    // The reloaded page shows `third`, so going back to `second` would now contradict what the
    // person sees.
    async happens({ session, work }) {
      await work('third')
      session.reloaded()
    },
    after: 'third',
  },
  {
    when: 'when it could not be given back after earlier work',
    // A failed return must not be forgotten. The next `giveBack` has to try again.
    async happens({ center, session, work }) {
      await work('third')
      center.isDown = true
      await expect(session.giveBack()).rejects.toThrow('HTTP 500')
      center.isDown = false
    },
    after: 'second',
  },
])('the open center works for the store that the person sees there, $when', async ({ happens, after }) => {
  const setup = openCenter()
  await happens(setup)
  await setup.session.giveBack()
  expect(setup.center.now).toBe(after)
})
