import { expect, test } from 'vitest'
import type { LoginStatus } from '../../../shared/market/login'
import type { Store } from '../../../shared/stores/store-record'
import { recordedLog } from '../../diagnostics/recorded-log'
import { ProductOperations } from '../../market/product-operations'
import { inspectionTick } from './inspection-tick'

const storeOf = (storeId: string, more: Partial<Store> = {}): Store => ({
  storeId,
  title: storeId,
  managedBy: 'app',
  marketplaceType: 'toss',
  ...more,
})

test('stores are inspected one after another, where nothing else is under way', async () => {
  const log = recordedLog()
  const productOperations = new ProductOperations()
  const busy = new Set(['busy'])
  const seen: string[] = []
  const tick = inspectionTick({
    listStores: async () => [
      storeOf('other market', { marketplaceType: 'naver' }),
      storeOf('busy'),
      storeOf('logged out'),
      storeOf('begun meanwhile'),
      storeOf('nothing new'),
      storeOf('fails'),
      storeOf('taken'),
      storeOf('good'),
    ],
    isBusy: (storeId) => busy.has(storeId),
    isCenterBusy: () => false,
    async checkStatus(storeId): Promise<LoginStatus> {
      if (storeId === 'begun meanwhile') busy.add(storeId)
      return { state: storeId === 'logged out' ? 'logged-out' : 'logged-in' }
    },
    productOperations,
    isFollowing: (storeId) => storeId !== 'nothing new',
    clock: { now: () => 0, sleep: async () => {} },
    async runTasks(storeId) {
      expect(productOperations.centerProductOperation(storeId)).toBeUndefined()
      seen.push('to-dos')
      // A person is faster.
      if (storeId === 'taken') productOperations.beginCenterProductOperation(storeId, 'delete')
    },
    async pass(storeId, idle) {
      expect(productOperations.centerProductOperation(storeId)).toBe('register')
      seen.push(storeId)
      if (storeId !== 'fails') await idle()
      expect(productOperations.centerProductOperation(storeId)).toBe('register')
      if (storeId === 'fails') throw new Error('no answer')
    },
  })
  await tick()
  expect(seen).toEqual(['fails', 'taken', 'to-dos', 'good', 'to-dos'])
  expect(['fails', 'good'].map((storeId) => productOperations.centerProductOperation(storeId))).toEqual([
    undefined,
    undefined,
  ])
  expect(log).toMatchObject([{ storeId: 'fails', code: 'INSPECTION_FAILED', message: 'no answer' }])
})
