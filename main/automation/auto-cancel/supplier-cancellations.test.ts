import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { OwnerclanPurchaseState } from '../../../shared/ownerclan/purchase-record'
import { type AutoCancelEntry, autoCancelJournal } from './auto-cancel-journal'
import { SupplierCancellations } from './supplier-cancellations'
import { someWork } from '../testing'

test('a supplier that fails once more after it was asked to cancel is asked again soon, too', async () => {
  const { folder, clock } = someWork()
  const again: string[] = []
  let status: OwnerclanPurchaseState | null
  const cancellations = new SupplierCancellations({
    clock,
    journal: autoCancelJournal(join(folder, 'auto-cancel.json'), clock, () => false),
    mayChange: () => true,
    end() {},
    tell() {},
    tryAgain: (storeId) => void again.push(storeId),
    oc: {
      status: async () => status,
      cancel: async () => 'cancelled',
      request: async () => 'cancelRequested',
    },
  })
  const row: AutoCancelEntry = {
    storeId: 's',
    orderNo: '1',
    productOrderNos: ['1-1'],
    purchaseIds: ['OC1'],
    state: 'pending',
    at: 0,
    ocCancelAttempted: [],
    ocRequestAttempted: [],
    approveAttempted: [],
    notified: [],
  }
  for (const answer of [null, { status: 'preparing', trackingNumbers: [] }, null]) {
    status = answer
    await cancellations.cancel({ store: { storeId: 's', title: '' }, row, counted: false })
  }
  expect(again).toEqual(['s', 's'])
})
