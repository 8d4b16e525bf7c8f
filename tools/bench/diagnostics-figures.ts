import { fakeClock } from '../../main/base/fake-clock'
import { Diagnostics } from '../../main/diagnostics/logger'
import type { DiagLogInput } from '../../shared/diagnostics/log-record'
import type { FigureGroup } from './figure'
import { heap, inFolder } from './measure'

const ENTRIES = 100_000
const OPERATIONS = ['orders', 'confirm', 'dispatch', 'cancel', 'inquiries', 'product-list']

/** An entry of an ordinary day: every fifth is the same failure. */
function entry(turn: number): DiagLogInput {
  const operation = OPERATIONS[turn % OPERATIONS.length] ?? ''
  const failed = turn % 5 === 0
  return {
    level: failed ? 'warn' : 'info',
    area: 'smartstore',
    operation,
    code: failed ? 'READ_FAILED' : 'READ',
    message: '주문 목록을 읽었습니다. 010-1234-5678',
    storeId: `store-${turn}`,
    http: { method: 'GET', path: `/api/orders/${turn}`, status: 200 },
  }
}

/** The log also writes to the console; that would distort the measurement. */
async function withoutConsole<Result>(work: () => Promise<Result>): Promise<Result> {
  const { info, warn } = console
  console.info = console.warn = () => {}
  try {
    return await work()
  } finally {
    Object.assign(console, { info, warn })
  }
}

export const diagnosticsFigures: FigureGroup = {
  diagnostics: () =>
    inFolder((directory) =>
      withoutConsole(async () => {
        const clock = fakeClock()
        const diagnostics = new Diagnostics({ directory, version: '1.0.0', clock })
        const times = new Float64Array(ENTRIES)
        let early = 0
        for (let turn = 0; turn < ENTRIES; turn++) {
          const start = performance.now()
          diagnostics.log(entry(turn))
          times[turn] = performance.now() - start
          if (turn === ENTRIES / 10) early = heap()
          // Time passes, so that the state is saved as in use.
          if (turn % 100 === 0) await clock.advance(86_400)
        }
        const grown = heap() - early
        times.sort()
        return [
          { name: 'diagnostics-entry', value: times[ENTRIES / 2] ?? 0, unit: 'ms', goal: 0.5 },
          { name: 'diagnostics-entry-slowest-percent', value: times[ENTRIES * 0.99] ?? 0, unit: 'ms' },
          { name: 'diagnostics-memory-growth', value: grown, unit: 'MB', goal: 2 },
        ]
      }),
    ),
}
