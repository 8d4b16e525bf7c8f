import { mkdtempSync, readdirSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { fakeClock } from '../../base/fake-clock'
import { recordedLog } from '../../diagnostics/recorded-log'
import { TrackedProducts } from './tracked-products'

const folder = mkdtempSync(join(tmpdir(), 'toss-lists-'))
const tracked = new TrackedProducts({ clock: fakeClock(), file: (name) => join(folder, name) })
const sent = (productId: string, categoryId = 1) => ({
  productId,
  categoryId,
  registeredAt: 5,
  corrections: 0,
})
const listed = (productId: string, tossProductId: string) => ({ ...sent(productId), tossProductId })

test('each product stands once in each list, and keeps its place', () => {
  for (const registration of [sent('A'), sent('B'), sent('A', 2)]) tracked.addPending('s', registration)
  tracked.removePending('s', 'B')
  expect([tracked.pending('s'), tracked.pending('other')]).toEqual([[sent('A', 2)], []])

  for (const item of [listed('A', '1'), listed('B', '2'), listed('A', '3')]) tracked.follow('s', item)
  expect(tracked.inspected('s')).toEqual([listed('A', '3'), listed('B', '2')])
  tracked.unfollow('s', 'A')
  expect(tracked.inspected('s')).toEqual([listed('B', '2')])

  for (const productId of ['A', 'B', 'A']) tracked.block('s', productId)
  expect(tracked.blocked('s')).toEqual(['A', 'B'])
})

test('a damaged list is kept, and stops what asked for it', () => {
  const log = recordedLog()
  const lists = join(folder, 'toss-registration-pending')
  writeFileSync(join(lists, 's.json'), '{"productId":')
  expect(() => tracked.pending('s')).toThrow('손상되어 원본을 보존했습니다')
  expect(tracked.pending('s')).toEqual([])
  expect(readdirSync(lists)).toEqual([expect.stringContaining('s.json.corrupt-')])
  expect(log).toMatchObject([{ area: 'toss', operation: 'inspection', code: 'TOSS_LIST_DAMAGED' }])
})
