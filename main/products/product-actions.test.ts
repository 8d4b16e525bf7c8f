import { expect, test } from 'vitest'
import { ContractChangedError } from '../../shared/diagnostics/contract-shape'
import type { DeletionPlan } from '../../shared/products/keeping/deletion-record'
import type { Store } from '../../shared/stores/store-record'
import { deletionActions, registrationActions } from './product-actions'

type Actions = ReturnType<typeof deletionActions> & ReturnType<typeof registrationActions>

/** Runs an action with a request; returns its error code, or what reached the service. */
async function outcome(
  name: keyof Actions,
  request: unknown,
  { storeId = 'ours', deleting = false, offline = false, failure }: Partial<Options> = {},
) {
  const asked: unknown[] = []
  const work = async (...request: unknown[]) => {
    asked.push(...request)
    if (failure) throw failure
  }
  const stores = ['ours', 'web'].map((id) => ({ storeId: id, managedBy: id === 'web' ? 'web' : 'app' }))
  const listStores = async () => {
    if (offline) throw new Error('fetch failed')
    // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- nothing else of a store is read
    return stores as Store[]
  }
  const pauseChanges = async () => {
    if (name.startsWith('preview')) throw new Error('A look holds nothing up')
    return () => {}
  }
  const deletion = deletionActions({
    listStores,
    pauseChanges,
    deletion: {
      preview: async (...request) => {
        await work(...request)
        return noDeletion
      },
      start: work,
      startReviewed: work,
    },
  })
  const registration = registrationActions({
    listStores,
    pauseChanges,
    isDeleting: () => deleting,
    registration: {
      preview: async (...request) => {
        await work(...request)
        return { candidates: [], excluded: [] }
      },
      start: work,
      startReviewed: work,
    },
  })
  const result = await { ...deletion, ...registration }[name](storeId, request)
  return result.ok ? asked : result.error.code
}
interface Options {
  storeId: string
  deleting: boolean
  offline: boolean
  failure: Error
}

const noDeletion: DeletionPlan = {
  candidates: [],
  protected: 0,
  popular: 0,
  unverifiable: 0,
  popularProducts: 0,
  scanned: 0,
  total: 0,
  partial: false,
  soldProducts: 0,
  historyFrom: 0,
}
const oldest = { count: 1000, order: 'oldest' }

test.each<[keyof Actions, unknown, unknown, Partial<Options>?]>([
  ['deleteProducts', oldest, ['ours', oldest]],
  ['deleteProducts', { count: 1.5, order: 'oldest' }, 'INVALID_REQUEST'],
  ['previewProductDeletion', { count: 5, order: 'newest' }, 'INVALID_REQUEST'],
  ['previewProductDeletion', oldest, ['ours', oldest]],
  ['deleteReviewedProducts', ['123456789012345'], ['ours', ['123456789012345']]],
  ['deleteReviewedProducts', ['1234567890123456'], 'INVALID_REQUEST'],
  ['deleteReviewedProducts', [], 'INVALID_REQUEST'],
  ['deleteReviewedProducts', Array.from({ length: 1001 }, () => '1'), 'INVALID_REQUEST'],
  ['addRandomProducts', { count: '5' }, 'INVALID_REQUEST'],
  ['registerByOwnerclanCodes', ['W12AB34'], ['ours', { ids: ['W12AB34'] }]],
  ['registerByOwnerclanCodes', ['w12ab34'], 'INVALID_REQUEST'],
  // Before the check of the request, but only for registrations.
  ['registerReviewedProducts', [], 'PRODUCT_DELETE_RUNNING', { deleting: true }],
  ['deleteProducts', oldest, ['ours', oldest], { deleting: true }],
  ['deleteProducts', oldest, 'STORE_MANAGED_BY_WEB', { storeId: 'web' }],
  ['deleteProducts', oldest, 'STORE_MANAGED_BY_WEB', { storeId: 'unknown' }],
  ['deleteProducts', oldest, 'STORE_MANAGED_BY_WEB', { offline: true }],
  ['deleteProducts', oldest, 'PRODUCT_DELETE', { failure: new Error('이미 진행 중입니다.') }],
  [
    'previewRandomProducts',
    { count: 1 },
    'CONTRACT_CHANGED',
    { failure: new ContractChangedError({ operation: 'x', shape: '', expected: '' }) },
  ],
])('%s with %j gives %j', async (name, request, expected, options) => {
  expect(await outcome(name, request, options)).toEqual(expected)
})
