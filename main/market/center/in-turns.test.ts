/*
 * Runs work on four chats through `inTurns` on a fake clock, lets an order ask for the same
 * account midway, and checks the sequence in which everything was done.
 */
import { expect, test } from 'vitest'
import { SECOND } from '../../../shared/base/time'
import { fakeClock } from '../../base/fake-clock'
import { unpacedGovernor } from '../traffic/unpaced-governor'
import { inTurns } from './in-turns'

test('a person who needs the account waits for one part of long work only', async () => {
  const clock = fakeClock()
  const governor = unpacedGovernor(clock)
  const done: string[] = []
  const chats = ['1', '2', '3', '4']
  const reading = inTurns(clock, (mayGoOn) =>
    governor.run('toss', 'inquiry', 'reading', async () => {
      // A chat leaves the list only once it is done, so the next turn goes on with the one that
      // this turn did not begin.
      for (let chat = chats[0]; chat !== undefined; chat = chats[0]) {
        if (!mayGoOn(governor.isWanted())) return false
        await clock.sleep(SECOND)
        done.push(chat)
        chats.shift()
      }
      return true
    }),
  )
  // Stops inside chat 2, which takes from 1 s to 2 s, so the answer comes before chat 3.
  await clock.advance(1.5 * SECOND)
  const answer = governor.asUser(() =>
    governor.run('toss', 'order', 'answer', async () => done.push('answer')),
  )
  await clock.advance(5 * SECOND)
  await Promise.all([reading, answer])
  expect(done).toEqual(['1', '2', 'answer', '3', '4'])
})
