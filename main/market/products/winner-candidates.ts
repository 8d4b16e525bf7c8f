/** An option of ours that would be the one shown first for its product, if it cost as little as the present winner. */
export interface WinnerCandidate {
  itemId: number | string
  productId: number | string
  /** The supplier's codes. */
  productCode: string
  optionCode?: string
  productName: string
  optionName: string
  salePrice: number
  deliveryFee: number
  /** What customers pay with the delivery, for ours and for the winner. */
  finalPrice: number
  winnerFinalPrice: number
  /** The sale price with which ours would win. */
  targetSalePrice: number
  decrease: number
  /** In percent. */
  decreaseRate: number
}

export interface WinnerList {
  itemWinnerEnabled: boolean
  total: number
  scanned: number
  candidates: WinnerCandidate[]
  note?: string
  /** The same question, asked again, goes on where this answer ends. */
  truncated?: true
}

/** Lists up to `limit` candidates that `accept` allows, those with the smallest gap first. */
export type ListWinnerCandidates = (
  storeId: string,
  limit: number,
  accept: (batch: readonly WinnerCandidate[]) => Promise<boolean[]>,
) => Promise<WinnerList>
