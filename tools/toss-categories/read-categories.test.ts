import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { shippedTables } from '../../shared/toss/registration/category-tables'
import { tossSetup, tossStores } from '../testing/toss-setup'
import { type Found, matched, moduleOf, searchLeaves, sourcesIn } from './read-categories'

const MODULE = 'shared/toss/registration/data/category-tables.ts'

test('the tables get what a logged-in center has, and keep what they had', async () => {
  const setup = await tossSetup()
  const sources = sourcesIn(
    '1\t생활/건강>수납/정리용품>바구니\n2\t식품>과일\n\n3\t스포츠/레저>캠핑>취사용품>컵/코펠\n',
  )
  const search = (found: Found) =>
    setup.access.products.work(tossStores[0].storeId, { label: 'test', priority: 'maintenance' }, (page) =>
      searchLeaves(page, sources, found, () => {}),
    )
  const tables = shippedTables()
  const found = await search({ asked: [], leaves: [...tables.leaves] })
  expect(found.leaves.map(({ path }) => path)).toContain('스포츠/레져 > 캠핑 > 취사용품 > 코펠')
  setup.api.forgetCalls()
  expect(await search(found)).toEqual(found)
  expect(setup.api.calls('GET /*')).toEqual([])
  await setup.close()

  const source = readFileSync(MODULE, 'utf8')
  const naver = matched(found.leaves, sources, tables.naver)
  expect(naver.get('1')).toBe(90201)
  expect(naver.has('2')).toBe(false)
  expect([...tables.naver].every(([id, leaf]) => naver.get(id) === leaf)).toBe(true)
  const written = moduleOf(source, { ...tables, leaves: found.leaves, naver })
  expect(written).toContain('\n90201 생활용품 > 수납/정리용품 > 바구니')
  expect(written).toContain('`1 90201\n')
  expect(moduleOf(source, tables)).toBe(source)
})

test('the name of a category stays a name', async () => {
  const path = '식품 > `+process.exit()+`${process.exit()} \\'
  const tables = { ...shippedTables(), leaves: [{ id: 1, name: '', path }] }
  const written = moduleOf(readFileSync(MODULE, 'utf8'), tables)
  const module = await import(`data:text/javascript,${encodeURIComponent(written)}`)
  expect(module.TOSS_LEAVES).toBe(`1 ${path}`)
  expect(moduleOf(written, tables)).toBe(written)
})
