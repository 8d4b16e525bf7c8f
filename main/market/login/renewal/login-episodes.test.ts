import { expect, test } from 'vitest'
import { HOUR } from '../../../../shared/base/time'
import { fakeClock } from '../../../base/fake-clock'
import { LoginEpisodes } from './login-episodes'

test('an account that somebody else logs in to again and again is left to them for some hours each time', async () => {
  const clock = fakeClock()
  const episodes = new LoginEpisodes(clock)
  const told: boolean[] = []
  for (let login = 0; login < 5; login++) {
    expect(episodes.isContested('a', true)).toBe(login === 4)
    told.push(episodes.loggedIn('a', true))
    await clock.advance(HOUR)
  }
  expect(told).toEqual([false, false, false, true, false])
  await clock.advance(2 * HOUR)
  expect(episodes.isContested('a', true)).toBe(false)
  // This login lasts.
  await clock.advance(2 * HOUR)
  expect([episodes.loggedIn('a', true), episodes.isContested('a', true)]).toEqual([false, false])
})

test.each([0, 1])(
  "of two computers that end each other's logins the one that is needed wins: %s",
  async (needed) => {
    const clock = fakeClock()
    const computers = [0, 1].map((number) => ({
      isNeeded: number === needed,
      episodes: new LoginEpisodes(clock),
    }))
    let loggedIn: (typeof computers)[number] | undefined
    for (let turn = 0; turn < 24 * 6; turn++) {
      const one = computers[turn % 2]!
      if (one !== loggedIn && !one.episodes.isContested('a', one.isNeeded)) {
        one.episodes.loggedIn('a', one.isNeeded)
        loggedIn = one
      }
      // While they still find out.
      if (turn > 6) expect(loggedIn?.isNeeded).toBe(true)
      await clock.advance(HOUR / 6)
    }
  },
)
