import type { DeleteProductRow } from '../../market/products/deletion'

/** Why a product is kept. */
export interface Protection {
  kind: 'sold' | 'unverifiable'
  reason: string
}

/** `sold`: the numbers of all products that have sold. */
export function protectionReason(
  { id, channelNos, saleCount, subscription }: DeleteProductRow,
  sold: ReadonlyMap<string, unknown>,
): Protection | undefined {
  // Not a test for truth: what is no number may stand for many sales.
  if (saleCount !== null && saleCount !== 0) {
    return { kind: 'sold', reason: '센터 누적 판매 이력이 있습니다.' }
  }
  if (subscription) return { kind: 'sold', reason: '정기구독 상품입니다.' }
  if ([id, ...channelNos].some((number) => sold.has(number))) {
    return { kind: 'sold', reason: '주문 이력이 있습니다.' }
  }
  if (channelNos.length === 0) {
    return { kind: 'unverifiable', reason: '채널 상품번호가 없어 판매 이력을 확인할 수 없습니다.' }
  }
  return undefined
}

/** A marketplace has answered with the product of another store. */
export class ForeignStoreError extends Error {
  constructor() {
    super('다른 스토어의 상품이 조회되었습니다. 삭제하지 않았습니다.')
  }
}

export function assertOwn(rows: readonly DeleteProductRow[], accountId: string) {
  if (rows.some((row) => row.accountId !== accountId)) throw new ForeignStoreError()
}
