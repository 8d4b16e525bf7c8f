/*
 * Checks how bulkTargets divides order lines into targets and exclusions, feeding it groups that
 * orderGroups makes from someLine. A table sends single lines through the kinds of work and
 * compares the reason given for each. Two more tests pass two lines at once: one pairs a confirmed
 * line with an open one, the other lines of two marketplaces, with the markets of an action
 * replaced during the call.
 */
import { expect, test, vi } from 'vitest'
import type { LineAction } from '../../../shared/orders/actions/line-action'
import { marketActions } from '../../../shared/orders/actions/market-actions'
import type { OrderLine } from '../../../shared/orders/order-line'
import { someLine } from '../../../shared/orders/some-line'
import { orderGroups } from '../../../shared/orders/workboard'
import { type BulkKind, bulkTargets } from './bulk-targets'

/**
 * Every store id except 'toss' counts as naver, so a case needs to name a store just when the
 * marketplace matters.
 */
const marketOf = (storeId: string) => (storeId === 'toss' ? 'toss' : 'naver')

const bought = (tracking?: string): Partial<OrderLine> => ({
  sellerProductCode: 'W1A2B3C',
  ownerclan: { state: 'ordered', linkCount: 1, ...(tracking ? { trackingNumber: tracking } : {}) },
})
/**
 * Neither bought nor surely not bought: 'oc' has to answer with doubt here, not with "already
 * ordered".
 */
const unclear: Partial<OrderLine> = {
  sellerProductCode: 'W1A2B3C',
  ownerclan: { state: 'unknown', linkCount: 0 },
}

// A case holds its title, the change to the line, and the expected reason by kind. An empty reason
// means that the line becomes a target. Kinds that a case doesn't list are not checked.
test.each<[string, Partial<OrderLine>, Partial<Record<BulkKind, string>>]>([
  ['a new order from elsewhere', {}, { confirm: '', invoice: '송장 없음', oc: 'OC 상품 아님', copy: '' }],
  [
    'a new order of the supplier',
    { sellerProductCode: 'W1A2B3C', ownerclan: { state: 'not-ordered', linkCount: 0 } },
    { confirm: '', invoice: '송장 없음', oc: '', copy: '' },
  ],
  ['an order that may have been bought', unclear, { oc: 'OC 발주 확인필요' }],
  [
    'a bought order that was sent',
    { ...bought('6884'), placingOrderAt: 1 },
    { confirm: '이미 발주확인됨', invoice: '', oc: '이미 발주됨' },
  ],
  [
    'one that was bought elsewhere after all',
    { ...bought('6884'), supplierManual: { memo: '', at: 1 } },
    { invoice: '송장 없음' },
  ],
  ...(['suspect', 'review', 'unknown'] as const).map((state): [string, Partial<OrderLine>, object] => [
    `one whose parcel may be that of another order (${state})`,
    {
      sellerProductCode: 'W1A2B3C',
      ownerclan: { state, linkCount: 1, trackingNumber: '6884' },
    },
    { invoice: 'OC 발주 확인필요' },
  ]),
  ['a registered one', { ...bought('6884'), invoiceNo: '6884' }, { invoice: '이미 송장 등록됨' }],
  [
    'one that may have been confirmed',
    { unclearAction: { action: 'confirm', at: 1 } },
    { confirm: '이전 처리 결과 확인 필요', copy: '' },
  ],
  [
    'one that the buyer cancels',
    { ...bought('6884'), claimStatus: 'CANCEL_REQUEST' },
    { confirm: '클레임', invoice: '클레임', oc: '클레임', copy: '' },
  ],
  [
    'one of which the buyer has cancelled a piece',
    { sellerProductCode: 'W1A2B3C', claimStatus: 'CANCEL_DONE', isPartClaim: true },
    { confirm: '', oc: '일부 취소 · 수량 확인 필요' },
  ],
  [
    'one on its way',
    { productOrderStatus: 'DELIVERING' },
    { confirm: '처리 가능한 결제완료 주문 아님', copy: '진행 중 주문 아님' },
  ],
])('%s', (_, change, wanted) => {
  const groups = orderGroups([someLine(change)])
  for (const [kind, reason] of Object.entries(wanted)) {
    // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- the keys of the record above
    const { targets, excluded } = bulkTargets(kind as BulkKind, groups, marketOf)
    // The kind stands in both arrays so that a failure shows which one broke. For `confirm: ''`
    // the line must give ['confirm', 1, '']; with a reason, there must be no target and that
    // reason on the first exclusion.
    expect([kind, targets.length, excluded[0]?.reason ?? '']).toEqual([kind, reason === '' ? 1 : 0, reason])
  }
})

test('takes only those lines of an order that need it', () => {
  const lines = [someLine({ placingOrderAt: 1 }), someLine({ productOrderNo: '12' })]
  const { targets, excluded } = bulkTargets('confirm', orderGroups(lines), marketOf)
  expect(targets.map((target) => target.lines)).toEqual([[lines[1]]])
  expect(excluded).toEqual([{ line: lines[0], reason: '이미 발주확인됨' }])
})

test('leaves out the orders of marketplaces that lack the action', () => {
  const confirm: LineAction = marketActions.confirm
  // bulkTargets reads `markets` while it runs, so the replacement has to be in place before the
  // call.
  vi.spyOn(confirm, 'markets', 'get').mockReturnValue({ naver: true, toss: false, st11: true })
  const lines = [someLine({}), someLine({ storeId: 'toss' })]
  const { targets, excluded } = bulkTargets('confirm', orderGroups(lines), marketOf)
  // Restored before the expectations, so that a failing one can't leave the replaced markets
  // behind for other tests.
  vi.restoreAllMocks()
  expect(targets.map((target) => target.lines)).toEqual([[lines[0]]])
  expect(excluded).toEqual([{ line: lines[1], reason: '토스쇼핑에는 없는 기능' }])
})
