import { recordOf } from '../../../shared/base/checks'
import type { DispatchRow } from '../../../shared/orders/actions/dispatch'
import { textOf } from '../../../shared/orders/reading/values'
import { st11DeliveryCompany } from '../../../shared/st11/couriers'
import type { St11Page } from '../center/st11-page'
import type { St11OrderRef } from '../collection/order-refs'
import { OFFICE } from '../hosts'

type Page = Pick<St11Page, 'call'>
type Form = Record<string, string | number>

interface Line {
  ref: St11OrderRef
}

/** The page, and what it calls when a request leaves. */
export interface Sender {
  page: Page
  leaving: () => void
}

/** The office's own screens send their changes so. */
const post = ({ page, leaving }: Sender, path: string, form: Form): Promise<unknown> =>
  page.call(`${OFFICE}/escrow/${path}`, {
    form,
    headers: { 'x-requested-with': 'XMLHttpRequest' },
    leaving,
  })

/** 발주확인. Returns whether the office says that it has confirmed every line. Otherwise it doesn't say which ones. */
export async function confirmOrders(sender: Sender, lines: readonly Line[]): Promise<boolean> {
  const data = JSON.stringify(
    lines.map(({ ref: { ordNo, ordPrdSeq, addPrdYn, addPrdNo, dlvNo } }) => ({
      ordNo,
      ordPrdSeq,
      addPrdYn,
      addPrdNo,
      isAbrdSellerYn: 'N',
      dlvNo,
    })),
  )
  const answer = recordOf(
    await post(sender, 'OrderCancelManage.tmall?method=setOrderConfirmProcesss', { data }),
  )
  const [, count] = /전체\s*(\d+)\s*건이 정상적으로/.exec(textOf(answer.msg)) ?? []
  return answer.success === true && Number(count) === lines.length
}

/** 송장 등록. The answer tells nothing. */
export async function dispatchOrders(sender: Sender, rows: readonly (Line & DispatchRow)[]) {
  const lines = rows.map(({ ref, deliveryCompanyCode, invoiceNo }) => ({
    DLV_NO: ref.dlvNo,
    DLV_MTHD_CD: '택배',
    DLV_ETPRS_NM: st11DeliveryCompany(deliveryCompanyCode),
    ORD_NO: ref.ordNo,
    ORD_PRD_SEQ: ref.ordPrdSeq,
    INVC_NO: invoiceNo,
    ORD_QTY: ref.ordQty,
    PRD_NO: ref.prdNo,
    ADD_PRD_NO: ref.addPrdNo,
    BSN_DEAL_CLF: ref.bsnDealClf,
    GBL_ITG_MEM_NO: ref.gblItgMemNo,
    PART_DLV_YN: ref.partDlvYn,
    INVC_ADD_GROUP_YN: 'N',
    DLV_QTY: '',
    INVC_ADD_DATA: '',
  }))
  const data = JSON.stringify(lines)
  await post(sender, 'shipping/getInvoiceList.tmall?method=insertSendFinishProcess', { data })
}

/** 취소 승인. The answer tells nothing. */
export async function approveCancellations(sender: Sender, lines: readonly Line[]) {
  // The same order in each, and a comma after the last one, too.
  const listed = (field: 'ordNo' | 'ordPrdSeq' | 'ordPrdCnSeq') =>
    lines.map(({ ref }) => `${ref[field] ?? ''},`).join('')
  const lists = {
    ordNoList: listed('ordNo'),
    ordPrdSeqList: listed('ordPrdSeq'),
    ordPrdCnSeqList: listed('ordPrdCnSeq'),
  }
  const { ordPrdCnSeqList, ordNoList, ordPrdSeqList } = lists
  await post(sender, 'OrderCancelManageList2nd.tmall?method=orderCancelRequestManage', {
    data: JSON.stringify([{ ordPrdCnSeqList, ordNoList, ordPrdSeqList }]),
    listType: 'cancel',
    pagePerSize: 500,
    currentPageNo: 1,
    ordPrdCnSeq: '',
    ...lists,
    searchFlag: '',
    shBuyerText: '',
    shDateFrom: '',
    shDateTo: '',
  })
}
