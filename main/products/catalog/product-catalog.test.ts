/*
 * Runs the real ProductCatalog on a temporary folder, with mocks for the scan of the marketplace
 * and for the search by product number. Tests set what the next scans answer, call `build` or
 * `reconcile`, and compare the products that the catalog then knows. A restart is a second catalog
 * on the same folder, which shows what has reached the files and what was only in memory. Most of
 * the cases are about changes that overlap with a scan, about lists that can't be believed, and
 * about files that are half done.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { DAY, HOUR } from '../../../shared/base/time'
import { fakeClock } from '../../base/fake-clock'
import type { CatalogProgress, CatalogScan, ScannedProduct } from '../../market/products/catalog'
import type { DeleteProductRow } from '../../market/products/deletion'
import { row as deleteRow } from '../../market/products/fake-deletion'
import { ProductCatalog } from './product-catalog'
import { until } from '../../../tools/until'

const row = (id: string, name?: string) => ({ id, channelNos: [id], ...(name && { name }) })
/**
 * The item key is the code without its prefix: product 1 is found under WAAAA01. Another `code`
 * puts a product under the key of an existing one.
 */
const scanned = (id: string, code = `QV_WAAAA0${id}`): ScannedProduct => ({ ...row(id), code })

function setup(folder = mkdtempSync(join(tmpdir(), 'catalog-'))) {
  const clock = fakeClock()
  let answer: ScannedProduct[] | CatalogProgress = []
  const productsByNumber = vi.fn(
    async (_storeId: string, _numbers: readonly string[]): Promise<DeleteProductRow[]> => [],
  )
  const scan = vi.fn<CatalogScan>(async () => answer)
  // Sleeping ends at once, so the pauses while reading and writing need no advance of the clock.
  const catalog = new ProductCatalog({
    clock: { now: () => clock.now(), sleep: async () => {} },
    folder,
    scan,
    productsByNumber,
  })
  return {
    folder,
    clock,
    scan,
    productsByNumber,
    catalog,
    /** What the marketplace has from now on. */
    lists: (...rows: ScannedProduct[]) => void (answer = rows),
    leaves: (progress: CatalogProgress) => void (answer = progress),
    // Has an empty memory, and a clock and mocks of its own. Only the files are carried over, and
    // its scan lists nothing until it is told to.
    restarted: () => setup(folder),
  }
}

test('a store is known by the codes of its products, also after a restart', async () => {
  const { catalog, lists, restarted, clock } = setup()
  expect(catalog.lookup('shop', 'WAAAA01')).toBeUndefined()
  // Without a catalog nothing is known, and that must not pass for absent.
  expect(catalog.isAbsent('shop', 'WAAAA01')).toBe(false)
  lists(scanned('1'), scanned('2', 'QV_WAAAA01'), scanned('3', 'other'), { ...row('4') })
  // Products 1 and 2 share one key and both count. The one with a foreign code and the one without
  // a code are left out.
  expect(await catalog.build('shop')).toEqual({ added: 2, removed: 0, total: 2 })
  expect(catalog.lookup('shop', 'WAAAA01')).toEqual([row('1'), row('2')])
  expect(catalog.count('other')).toBeUndefined()

  const next = restarted().catalog
  expect(next.itemKeys('shop')).toEqual(['WAAAA01'])
  expect(next.productIds('shop')).toEqual(new Set(['1', '2']))
  expect(next.lookup('shop', 'WAAAA02')).toBe('absent')

  expect(catalog.isAbsent('shop', 'WAAAA02')).toBe(true)
  await clock.advance(30 * HOUR)
  // At 30 hours the catalog is overdue and proves nothing any more, although `lookup` would still
  // say 'absent'.
  expect(catalog.isAbsent('shop', 'WAAAA02')).toBe(false)
})

test('what is registered and deleted during a scan stays so', async () => {
  const { catalog, scan, restarted } = setup()
  // Without a catalog and a scan there is nothing to change.
  catalog.add('shop', 'WAAAA09', row('9'))
  expect(catalog.isBuilt('shop')).toBe(false)
  for (const work of ['build', 'reconcile'] as const) {
    // The edits come while the scan is under way, and its answer knows nothing of them. They are
    // kept in the journal and done again on the result: 2 and 3 go, 9 comes in.
    scan.mockImplementationOnce(async () => {
      catalog.add('shop', 'WAAAA09', row('9'))
      catalog.removeIds('shop', ['700', '2'])
      catalog.removeKey('shop', 'WAAAA03')
      return [scanned('1'), scanned('2'), scanned('3')]
    })
    await catalog[work]('shop')
    expect(catalog.productIds('shop')).toEqual(new Set(['1', '9']))
  }
  expect(restarted().catalog.productIds('shop')).toEqual(new Set(['1', '9']))
})

test('a list that is late neither loses new products nor brings deleted ones back', async () => {
  const { catalog, clock, lists } = setup()
  lists(scanned('1'), scanned('2'))
  await catalog.build('shop')
  catalog.add('shop', 'WAAAA09', row('9'))
  catalog.removeIds('shop', ['2'])
  await catalog.reconcile('shop')
  // The list still has 2 and lacks 9, but the edits of the last hour are done on it again, also
  // those from before the scan.
  expect(catalog.productIds('shop')).toEqual(new Set(['1', '9']))
  await clock.advance(HOUR)
  await catalog.reconcile('shop')
  // The edits are now exactly one hour old and no longer count, so the list decides: 9 goes and 2
  // is back.
  expect(catalog.productIds('shop')).toEqual(new Set(['1', '2']))
})

test('a check adds and removes products, but keeps those that the marketplace cannot prove gone', async () => {
  const { catalog, lists, leaves, restarted } = setup()
  lists(scanned('1'), scanned('2'))
  await catalog.reconcile('shop')
  catalog.add('shop', 'WAAAA01', row('1', '이름'))
  const added = vi.fn()
  catalog.onAdded(added)
  // If the application ends in this moment, the next check must find them new again.
  let isSaved = false
  // Looks into the file at the moment of the event, through a fresh catalog. It must not find the
  // new product there yet.
  catalog.onAdded(({ itemKey }) => (isSaved ||= Array.isArray(restarted().catalog.lookup('shop', itemKey))))
  // An additive result adds 3, but it can't prove that 2 is gone, so 2 is only counted as kept.
  leaves({ rows: [scanned('1'), scanned('3')], unresolved: [], additive: true })
  expect(await catalog.reconcile('shop')).toEqual({ added: 1, removed: 0, kept: 1, total: 3 })
  lists(scanned('1'), scanned('3'))
  // This list is complete. 2 is one of three known products, which is enough to be doubtful, but
  // the search by number finds nothing, so it is removed.
  expect(await catalog.reconcile('shop')).toEqual({ added: 0, removed: 1, total: 2 })
  // Another computer has registered it, so nobody has compared it with the supplier.
  expect(added.mock.calls).toEqual([[{ storeId: 'shop', itemKey: 'WAAAA03' }]])
  expect(isSaved).toBe(false)
  // Only rows with a new id are taken from a scan, so the name that the scan lacks is not lost.
  expect(catalog.lookup('shop', 'WAAAA01')).toEqual([row('1', '이름')])
})

test('a copy of a product is told and keeps its price, one that has taken its place is compared', async () => {
  const { catalog, lists } = setup()
  lists(scanned('1'), scanned('2'))
  await catalog.build('shop')
  const [added, compared] = [vi.fn(), vi.fn()]
  catalog.onAdded(added)
  catalog.onCompared(({ doubled }) => compared(doubled))
  const copyOf = (code: string, id: string) => ({ ...scanned(id, code), name: `${id}개 세트` })
  // 3 joins product 1 under the same key, while 4 takes the place of 2, which is no longer listed.
  lists(scanned('1'), copyOf('QV_WAAAA01', '3'), copyOf('QV_WAAAA02', '4'))
  await catalog.reconcile('shop')
  await catalog.reconcile('shop')
  // The second check finds nothing new, so the same copy is not told twice.
  expect(compared.mock.calls).toEqual([[['3개 세트']], [[]]])
  expect(added.mock.calls).toEqual([[{ storeId: 'shop', itemKey: 'WAAAA02' }]])
})

test('a list that suddenly lacks many products is believed only when the marketplace lacks them, too', async () => {
  const { catalog, lists, productsByNumber } = setup()
  const all = Array.from({ length: 90 }, (_, index) => scanned(`${index + 10}`, `QV_WAAAA${index + 10}`))
  lists(...all)
  await catalog.build('shop')
  const still = { id: '10', sellerManagementCode: 'QV_WAAAA10', status: 'SALE' }
  productsByNumber.mockResolvedValue([deleteRow(1, still)])
  // An empty list, one that lacks 30 of 90, and one without any code of ours. A tenth, here 9, is
  // already doubtful, and a single product that is still sold is enough to refuse the list.
  for (const list of [
    [],
    all.slice(30),
    all.map(({ id, channelNos }) => ({ id, channelNos, code: 'WAAAA' })),
  ]) {
    lists(...list)
    await expect(catalog.reconcile('shop')).rejects.toThrow('1개가 그대로 있습니다')
  }
  // Of many suspects only some from all over the list are looked for: of 90 each fifth, which
  // makes 18 numbers.
  expect(productsByNumber.mock.calls.every(([, numbers]) => numbers.length <= 20)).toBe(true)
  expect(catalog.count('shop')).toBe(90)
  // A few that go are nothing special, but those that are still sold stay.
  lists(...all.slice(8))
  // 8 are missing, fewer than the 9 that would be doubtful. All 8 are looked for, and 10 is found
  // on sale and stays, so 7 are removed.
  expect(await catalog.reconcile('shop')).toMatchObject({ removed: 7, total: 83 })
  expect(catalog.productIds('shop')?.has('10')).toBe(true)
  // The product is still on sale, but no longer under a code of ours, so it does not speak against
  // the list.
  productsByNumber.mockResolvedValue([deleteRow(1, { ...still, sellerManagementCode: 'own' })])
  lists(...all.slice(50))
  // Of the 83 known products 40 are listed. The other 43 go, 10 among them.
  expect(await catalog.reconcile('shop')).toMatchObject({ removed: 43 })
})

test('a scan that fails changes nothing, and two at a time are refused', async () => {
  const { catalog, lists, scan, clock } = setup()
  lists(scanned('1'))
  await catalog.build('shop')
  const builtAt = clock.now()
  scan.mockRejectedValueOnce(new Error('HTTP 500'))
  // Not awaited: the store is marked as being read before the call first waits, so the next call
  // is refused right away.
  const failing = catalog.reconcile('shop')
  await expect(catalog.reconcile('shop')).rejects.toThrow('이미 읽고 있습니다')
  await expect(failing).rejects.toThrow('HTTP 500')
  expect(catalog.reconciledAt('shop')).toBe(builtAt)
  expect(catalog.count('shop')).toBe(1)
})

test('a scan that stops early goes on later, after a restart too, with what has changed since', async () => {
  const first = setup()
  const progress = { rows: [scanned('1'), row('2')], unresolved: ['2'] }
  first.leaves(progress)
  // There is no catalog yet, so the total is the number of rows read so far. Nothing is taken over
  // while one product has no code.
  expect(await first.catalog.build('shop')).toEqual({ added: 0, removed: 0, total: 2, pending: 1 })
  expect(first.catalog.isBuilt('shop')).toBe(false)

  const second = first.restarted()
  // Without a catalog the removal can be kept only in the file of the interrupted scan, from which
  // the next start reads it.
  second.catalog.removeIds('shop', ['1'])
  const third = second.restarted()
  third.lists(scanned('1'), scanned('2'))
  await third.catalog.build('shop')
  expect(third.scan.mock.calls[0]?.[1]).toMatchObject({ resume: progress, listFallback: true })
  // The scan lists 1 again, but the removal from the run before is done on the result.
  expect(third.catalog.productIds('shop')).toEqual(new Set(['2']))
  expect(existsSync(join(third.folder, 'shop.partial.json'))).toBe(false)

  third.leaves(progress)
  await third.catalog.reconcile('shop')
  // More than a day has passed since the list was read, so the interrupted scan is dropped and the
  // next one begins anew.
  await third.clock.advance(DAY + 1)
  await third.catalog.reconcile('shop')
  const { resume, known } = third.scan.mock.calls.at(-1)?.[1] ?? {}
  expect(resume).toBeUndefined()
  // The catalog has only product 2. The code of 1 comes from the rows of the dropped scan, because
  // codes are still used when the scan is not.
  expect(known?.get('1')).toBe('QV_WAAAA01')
})

test('the whole list is read only for a catalog that is a week old, with all codes that are known', async () => {
  const { catalog, lists, scan, clock } = setup()
  lists(scanned('1'))
  await catalog.build('shop')
  await clock.advance(7 * DAY - 1)
  // The check has to fail: a success would renew `reconciledAt`, and the week would begin again.
  scan.mockRejectedValue(new Error('not due'))
  await catalog.reconcile('shop').catch(() => {})
  await clock.advance(1)
  await catalog.reconcile('shop').catch(() => {})
  expect(scan.mock.calls.map(([, { listFallback }]) => listFallback)).toEqual([true, false, true])
  expect(scan.mock.calls[1]?.[1].known).toEqual(new Map([['1', 'QV_WAAAA01']]))
})

test('a file that is damaged, or that can no longer be written, is no catalog', async () => {
  const { catalog, lists, folder, restarted } = setup()
  lists(scanned('1'))
  await catalog.build('a/b')
  const file = join(folder, 'a_b.json')
  const content = readFileSync(file, 'utf8')
  // Numbers where strings belong make the whole file invalid, not just this row.
  writeFileSync(file, content.replace('"channelNos":["1"]', '"channelNos":[1]'))
  expect(restarted().catalog.isBuilt('a/b')).toBe(false)

  writeFileSync(file, content)
  // Takes a new catalog, because one that has found a file unreadable remembers that and does not
  // read it again.
  const { catalog: next } = restarted()
  expect(next.isBuilt('a/b')).toBe(true)
  // What it does not learn now, it must not believe to know after the next start.
  mkdirSync(`${file}.tmp`)
  next.add('a/b', 'WAAAA05', row('5'))
  expect(next.count('a/b')).toBe(2)
  // `add` has removed the old file before any new one is written. The running catalog goes on with
  // both products, but a new start finds none instead of one that lacks 5.
  expect(restarted().catalog.isBuilt('a/b')).toBe(false)
})

test('products that come and go together are written once, and never half', async () => {
  const { catalog, lists, folder, restarted } = setup()
  lists(scanned('1'), scanned('2'))
  await catalog.build('shop')
  catalog.add('shop', 'WAAAA05', row('5'))
  catalog.removeIds('shop', ['1'])
  const file = join(folder, 'shop.json')
  // The file is gone as soon as the first change is made, and the new one is written only after
  // the current code has ended.
  expect(existsSync(file)).toBe(false)
  // Lets the write get under way, so that the next product comes in the middle of it. The write
  // then begins again, and the file that appears has all three changes.
  await Promise.resolve()
  catalog.add('shop', 'WAAAA06', row('6'))
  await until(() => existsSync(file))
  expect(restarted().catalog.productIds('shop')).toEqual(new Set(['2', '5', '6']))
})
