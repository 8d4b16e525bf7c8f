import { lineKey } from '../../../shared/orders/order-view'
import { productOrderNoOf } from '../../../shared/st11/orders'
import { textOf } from '../../../shared/orders/reading/values'
import type { SellerOfficeRow } from '../../../shared/st11/values'

/** What the seller office must be told of a line when something is done with it. All of it comes from its own lists. */
export interface St11OrderRef {
  storeId: string
  ordNo: string
  ordPrdSeq: string
  dlvNo: string
  prdNo: string
  ordQty: string
  addPrdYn: string
  addPrdNo: string
  bsnDealClf: string
  gblItgMemNo: string
  partDlvYn: string
  /** Of an open cancel request. */
  ordPrdCnSeq?: string
}

/** The lines that the last readings have found. They are forgotten when the application ends. */
export class OrderRefs {
  readonly #refs = new Map<string, St11OrderRef>()

  get(storeId: string, productOrderNo: string): St11OrderRef | undefined {
    return this.#refs.get(lineKey({ storeId, productOrderNo }))
  }

  /** Replaces all that was known of the line, so that a cancel request that is gone is not approved. */
  ordered(storeId: string, row: SellerOfficeRow) {
    this.#refs.set(keyOf(storeId, row), refOf(storeId, row, row.ORD_QTY))
  }

  cancelling(storeId: string, row: SellerOfficeRow) {
    const key = keyOf(storeId, row)
    const known = this.#refs.get(key) ?? refOf(storeId, row, row.ORD_CN_QTY)
    this.#refs.set(key, { ...known, ordPrdCnSeq: textOf(row.ORD_PRD_CN_SEQ) })
  }

  forget(storeId: string) {
    for (const [key, ref] of this.#refs) if (ref.storeId === storeId) this.#refs.delete(key)
  }
}

const keyOf = (storeId: string, row: SellerOfficeRow) =>
  lineKey({ storeId, productOrderNo: productOrderNoOf(row) })

/** The rows of cancel lists lack most of the fields. */
const refOf = (storeId: string, row: SellerOfficeRow, quantity: unknown): St11OrderRef => ({
  storeId,
  ordNo: textOf(row.ORD_NO),
  ordPrdSeq: textOf(row.ORD_PRD_SEQ),
  dlvNo: textOf(row.DLV_NO),
  prdNo: textOf(row.PRD_NO),
  ordQty: textOf(quantity) || '1',
  addPrdYn: textOf(row.ADD_PRD_YN) || 'N',
  addPrdNo: textOf(row.ADD_PRD_NO) || '0',
  bsnDealClf: textOf(row.BSN_DEAL_CLF) || '01',
  gblItgMemNo: textOf(row.GBL_ITG_MEM_NO),
  partDlvYn: textOf(row.PART_DLV_YN) || 'N',
})
