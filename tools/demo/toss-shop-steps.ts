/*
 * Takes a Toss store through collecting orders, registering an invoice, approving a cancellation
 * and answering a question. Results are checked on both sides where possible: what the application
 * reports and what the shop holds afterwards. The steps for invoices, cancellations and questions
 * create their own order or chat first, so they don't use up existing ones.
 */
import type { InquiriesSnapshot } from '../../shared/inquiries/inquiry-record'
import type { CancelApprovalResult, InvoiceResult } from '../../shared/orders/action-results'
import { tossStore } from '../../stand-ins/seed'
import { ask } from './ask'
import { atStore, invoice } from './at-store'
import type { Step } from './steps'

const { storeId, toss } = tossStore
const { merchantId } = toss
const { act, collectStore, newOrder, expectSeen } = atStore({ storeId, accountId: merchantId })
/**
 * Orders in these statuses are left out of the expected number, since the application is not meant
 * to list them.
 */
const UNLISTED = ['PAYMENT_WAITING', 'CANCELED_BY_NOPAYMENT']
/**
 * The quotation marks and the line break test that the text survives being written into a call.
 */
const ANSWER = "안녕하세요, 고객님.\n'내일' 출발합니다."

/** An earlier step has logged the store in. */
export const tossShopSteps: readonly Step[] = [
  {
    name: 'toss-orders-collected',
    async run(demo) {
      const { orders, stores } = await collectStore(demo)
      const found = orders.filter((line) => line.storeId === storeId)
      const there = demo.standIns.toss.orders
        .of(merchantId)
        .filter(({ status }) => !UNLISTED.includes(status)).length
      // The empty object stands in for a missing row, so that the error below can still be put
      // together.
      const { state, message } = stores.find((row) => row.storeId === storeId) ?? {}
      if (found.length !== there) {
        throw new Error(`${found.length} of ${there} orders: ${state} ${message ?? ''}`)
      }
      // A line with a claim may lack the amount. For the others, 0 counts as missing too.
      const unsettled = found.filter(({ claimStatus, settlementAmount }) => !claimStatus && !settlementAmount)
      if (unsettled.length > 0) throw new Error(`Nobody knows what is left of ${unsettled.length} lines`)
      return found.length
    },
  },
  {
    name: 'toss-invoice-registered',
    async run(demo) {
      const order = await newOrder(demo, demo.standIns.toss.orders)
      const result = await act<InvoiceResult>(demo, 'registerInvoices', invoice(order), {
        confirmFirst: true,
      })
      // The application's result must name one line, and the shop's own order must now carry an
      // invoice number.
      if (result.registered.length !== 1 || !order.invoiceNo) throw new Error(JSON.stringify(result))
      return expectSeen(demo, order, '배송중')
    },
  },
  {
    name: 'toss-cancel-approved',
    async run(demo) {
      const { orders, center } = demo.standIns.toss
      // The buyer cancels this very order, which gives the seller something to approve.
      const order = await newOrder(demo, orders, ({ productOrderNo }) =>
        center.events.get('buyer-cancels')?.run({ productOrderNo }),
      )
      const result = await act<CancelApprovalResult>(demo, 'approveCancel', [order.productOrderNo])
      if (result.approved.length !== 1) throw new Error(JSON.stringify(result))
      return expectSeen(demo, order, '취소완료')
    },
  },
  {
    name: 'toss-question-answered',
    async run(demo) {
      const { application, standIns } = demo
      const chat = standIns.toss.chats.ask(merchantId)
      await ask(application, `inquiries.refresh(${JSON.stringify(storeId)})`)
      const { inquiries } = await ask<InquiriesSnapshot>(application, 'inquiries.get()')
      // The colon belongs to the match: room 12 must not be found by a key that ends in :112.
      const asked = inquiries.find(({ key }) => key.endsWith(`:${chat.roomId}`))
      if (asked === undefined) throw new Error('The question has not arrived')
      await ask(
        application,
        `inquiries.answerInquiry(${JSON.stringify(asked.key)}, ${JSON.stringify(ANSWER)})`,
      )
      // Compares the whole text, so a changed answer counts as 0 and one sent twice as 2; both
      // fail.
      const stored = chat.messages.filter(({ message }) => message === ANSWER).length
      if (stored !== 1) throw new Error(`The chat holds the answer ${stored} times`)
      return 'once'
    },
  },
]
