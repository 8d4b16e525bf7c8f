import { expect, test } from 'vitest'
import { fakeClock } from '../../base/fake-clock'
import { CenterSlotLock } from './center-slot-lock'

function setUp() {
  const clock = fakeClock()
  const lock = new CenterSlotLock({ clock })
  const started: string[] = []
  const work = (
    name: string,
    { slot = 'a', lasts = 1000, limit }: { slot?: string; lasts?: number; limit?: number } = {},
  ) =>
    lock.run(
      slot,
      async () => {
        started.push(name)
        await clock.sleep(lasts)
        if (name === 'fails') throw new Error('center away')
      },
      limit,
    )
  return { clock, lock, started, work }
}

test('a slot serves one after another, also after a failure; other slots do not wait', async () => {
  const { clock, lock, started, work } = setUp()
  const failure = expect(work('fails', { limit: 0 })).rejects.toThrow('center away')
  const others = [work('second'), work('third'), work('elsewhere', { slot: 'b' })]
  await clock.advance(0)
  expect(started).toEqual(['fails', 'elsewhere'])
  await clock.advance(1500)
  expect([lock.isBusy('a'), lock.isBusy('b'), lock.isBusy()]).toEqual([true, false, true])
  await clock.advance(1500)
  await Promise.all([failure, ...others])
  expect(started).toEqual(['fails', 'elsewhere', 'second', 'third'])
  expect([lock.isBusy('a'), lock.isBusy(), clock.pending()]).toEqual([false, false, 0])
})

test('whoever waits too long never starts, and those behind move up', async () => {
  const { clock, started, work } = setUp()
  const first = work('first', { lasts: 200_000 })
  const outcome = expect(work('impatient')).rejects.toMatchObject({
    code: 'LOCK_TIMEOUT',
    message: '주문 수집 중입니다. 잠시 후 다시 시도하세요.',
  })
  const patient = work('patient', { limit: Number.POSITIVE_INFINITY })
  await clock.advance(300_000)
  await Promise.all([first, outcome, patient])
  expect(started).toEqual(['first', 'patient'])
})
