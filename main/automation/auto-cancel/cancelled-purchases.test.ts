import { expect, test } from 'vitest'
import { someWork } from '../testing'
import { doubtOf } from './cancelled-purchases'

test('a purchase that was taken back is no doubt after the other line of its order has arrived', () => {
  const work = someWork()
  const links = ['OC1', 'OC2'].map((purchaseId) => ({ purchaseId, matchMethod: 'sellerNote' as const }))
  const bought = { state: 'ordered', method: 'sellerNote', linkCount: 2, links } as const
  // What is finished keeps only the numbers of its purchases.
  const arrived = work.order('1', { productOrderStatus: 'DELIVERED', ownerclan: bought })
  const doubtWhen = (ocStatus: string) => {
    const line = work.order('1', {
      productOrderNo: '1-2',
      productOrderStatus: 'CANCELED',
      ownerclan: { ...bought, links: [{ ...links[1]!, ocStatus, holds: 'item' }] },
    })
    return doubtOf({
      cancelled: [line],
      live: [],
      purchaseIds: ['OC2'],
      purchases: () => [],
      lines: [arrived, line],
    })
  }
  expect([doubtWhen('cancelled'), doubtWhen('preparing')]).toEqual([
    undefined,
    '같은 오너클랜 주문에 취소되지 않은 상품 포함',
  ])
})
