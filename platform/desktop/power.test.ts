import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { Power } from './power'
import { DesktopPrograms } from './programs/programs'

const programs = new DesktopPrograms()
// Without it the test would react to the real power service of this machine.
programs.installed = () => undefined
const power = new Power({ programs, name: 'Test' })

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('a jump of the clock between two ticks is sleep, a late tick is not', () => {
  const heard: string[] = []
  const ends = (['suspend', 'resume'] as const).map((event) => power.on(event, () => heard.push(event)))
  vi.advanceTimersByTime(60_000)
  vi.setSystemTime(Date.now() + 10_000)
  vi.advanceTimersByTime(60_000)
  expect(heard).toEqual([])
  vi.setSystemTime(Date.now() + 3_600_000)
  vi.advanceTimersByTime(60_000)
  expect(heard).toEqual(['suspend', 'resume'])
  for (const end of ends) end()
  expect(vi.getTimerCount()).toBe(0)
})
