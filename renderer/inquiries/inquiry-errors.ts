import type { InquiryStoreState } from '../../shared/inquiries/inquiry-record'
import { stateTexts } from '../orders/board-notices'
import { retryNotice } from '../orders/collect-progress-panel'
import type { StoreError } from '../ui/lists/store-errors'

type Row = Pick<InquiryStoreState, 'storeId' | 'title' | 'state' | 'message' | 'retryAt'>

/** The stores whose inquiries could not be read. */
export const inquiryErrors = (stores: readonly Row[], running: boolean): StoreError[] =>
  stores
    .filter(({ state }) => state !== 'ok')
    .map((store) => ({
      storeId: store.storeId,
      text: `${store.title} · ${reasonOf(store, running)}`,
      kind: stateTexts[store.state],
    }))

const reasonOf = ({ state, message, retryAt }: Row, running: boolean): string =>
  state === 'error' && retryAt !== undefined && !running
    ? retryNotice('문의 수집', retryAt)
    : message || stateTexts[state]
