import { afterEach, expect, test } from 'vitest'
import { configureDiagnostics } from '../diagnostics/diag'
import { notice, openTasks, price, START } from './testing'

afterEach(() => configureDiagnostics())

test('a paused marketplace holds its own stores only', async () => {
  configureDiagnostics({
    log: () => {},
    rejected: () => {},
    touch: () => {},
    isPaused: () => false,
    blocked: (market) => market === 'st11',
    isTry: () => false,
  })
  const { registry, book, changes } = openTasks({
    stores: { a: 'naver', b: 'st11' },
    products: [{ storeId: 'a' }, { storeId: 'b' }],
  })
  await registry.dispatchMany([notice('all'), notice('one', { storeId: 'b' })])
  expect(changes()).toEqual(['delete a 1'])
  const held = '센터 화면 변경 감지로 자동 처리를 멈추었습니다'
  expect(book.tasks).toMatchObject([
    { state: 'pending', result: expect.stringMatching(new RegExp(`^의자 품절.*\n${held}$`)) },
    { state: 'pending', result: held },
  ])
})

test('a marketplace says of each to-do whether it goes on, waits or is given up, and nothing is asked before', async () => {
  const stores = { t: 'toss', a: 'naver' } as const
  const products = [
    { storeId: 't' },
    { storeId: 't', itemKey: 'WAAAAAA' },
    { storeId: 't', itemKey: 'WBBBBBB' },
  ]
  const { registry, book, state, calls, changes } = openTasks({ stores, products })
  state.without.add('a')
  state.obstacle = (storeId, { taskId }) => {
    if (storeId !== 't' || taskId === 'catchup') return undefined
    return taskId === 'late'
      ? { state: 'skipped', result: '잠시 중단했습니다' }
      : { state: 'pending', result: '목록을 준비하는 중입니다' }
  }
  const other = [notice('early', {}, { itemKey: 'WAAAAAA' }), notice('late', {}, { itemKey: 'WBBBBBB' })]
  await registry.dispatchMany(other)
  expect(calls()).toEqual(['stores '])
  await registry.dispatchMany([notice('catchup')])
  expect(changes()).toEqual(['delete t 1'])
  expect(book.tasks).toMatchObject([
    { taskId: 'early', state: 'pending', attempts: 0, result: expect.stringContaining('준비하는 중입니다') },
    { taskId: 'late', state: 'skipped', result: expect.stringContaining('잠시 중단했습니다') },
    { taskId: 'catchup', state: 'done' },
  ])
})

test('a marketplace may let through what is sold out while prices wait', async () => {
  const products = [{ storeId: 't' }, { storeId: 't', itemKey: 'WAAAAAA' }]
  const { registry, state, changes } = openTasks({ stores: { t: 'toss' }, products })
  state.obstacle = (_, { isSoldOut }) =>
    isSoldOut ? undefined : { state: 'pending', result: '맞추는 중입니다' }
  await registry.dispatchMany([notice('soldout'), price('price', START, 100, {}, { itemKey: 'WAAAAAA' })])
  expect(changes()).toEqual(['delete t 1'])
})
