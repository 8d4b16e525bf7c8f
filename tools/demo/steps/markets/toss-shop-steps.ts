import type { InquiriesSnapshot } from '../../../../shared/inquiries/inquiry-record'
import { tossStore } from '../../../../stand-ins/seed'
import { ask } from '../../ask'
import { atStore } from '../../at-store'
import type { Step } from '../step'

const { storeId, toss } = tossStore
const { merchantId } = toss
const store = atStore({
  storeId,
  accountId: merchantId,
  shopIn: ({ toss: { orders, center } }) => ({ orders, site: center }),
})
const UNLISTED = ['PAYMENT_WAITING', 'CANCELED_BY_NOPAYMENT']
const ANSWER = "안녕하세요, 고객님.\n'내일' 출발합니다."

/** An earlier step has logged the store in. */
export const tossShopSteps: readonly Step[] = [
  {
    name: 'toss-orders-collected',
    run: (demo) => store.collectAll(demo, ({ status }) => !UNLISTED.includes(status)),
  },
  { name: 'toss-invoice-registered', run: store.registerInvoice },
  { name: 'toss-cancel-approved', run: (demo) => store.approveCancellation(demo, '취소완료') },
  {
    name: 'toss-question-answered',
    async run({ application, standIns }) {
      const chat = standIns.toss.chats.ask(merchantId)
      await ask(application, `inquiries.refresh(${JSON.stringify(storeId)})`)
      const { inquiries } = await ask<InquiriesSnapshot>(application, 'inquiries.get()')
      const asked = inquiries.find(({ key }) => key.endsWith(`:${chat.roomId}`))
      if (asked === undefined) throw new Error('The question has not arrived')
      await ask(
        application,
        `inquiries.answerInquiry(${JSON.stringify(asked.key)}, ${JSON.stringify(ANSWER)})`,
      )
      const stored = chat.messages.filter(({ message }) => message === ANSWER).length
      if (stored !== 1) throw new Error(`The chat holds the answer ${stored} times`)
      return 'once'
    },
  },
]
