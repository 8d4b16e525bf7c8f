import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { MINUTE } from '../../../shared/base/time'
import { someLine } from '../../../shared/orders/some-line'
import { fakeClock } from '../../base/fake-clock'
import { LastingLines } from '../../market/orders/lasting-lines'
import { KeptAmounts } from './kept-amounts'

test('what a busy store’s older orders have brought is known after a restart', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'kept-amounts-'))
  const clock = fakeClock(1_750_000_000_000)
  const open = () => {
    const amounts = new KeptAmounts({ clock, file: join(folder, 'order-amounts.json') })
    return new LastingLines(clock, ({ amount }) => (amount === undefined ? undefined : { amount }), amounts)
  }
  const read = (count: number, told: number) =>
    Array.from({ length: count }, (_, at) =>
      someLine({ productOrderNo: `${at}`, orderNo: `${at}`, amount: at < told ? 9000 + at : undefined }),
    )
  const unknown = (store: string, lines: LastingLines) =>
    lines.sift(store, read(1200, 1000), true).orders.filter(({ amount }) => amount === undefined).length
  open().sift('s', read(1200, 1200), true)
  await clock.advance(5 * MINUTE)
  const later = open()
  expect([unknown('s', later), unknown('other', later)]).toEqual([0, 200])
  rmSync(folder, { recursive: true })
})
