import { expect, test } from 'vitest'
import type { TossCallOptions } from '../center/toss-page'
import { dispatchOrders } from './order-requests'

test('when the page dies, the tracking numbers after the current one may be sent later', async () => {
  const rows = ['1', '2', '3'].map((productOrderNo) => ({
    productOrderNo,
    deliveryCompanyCode: 'CJGLS',
    invoiceNo: '1234',
    searchOrderStatusType: '',
    dispatchYmdt: '',
  }))
  let isAlive = true
  const page = {
    merchantId: 7,
    async call(_path: string, { leaving }: TossCallOptions = {}) {
      if (isAlive) leaving?.()
      isAlive = false
      throw new Error('The page has gone.')
    },
  }
  const sent: string[] = []
  const sending = (numbers: readonly string[]) => void sent.push(...numbers)
  const { failed } = await dispatchOrders(page, rows, { couriers: new Map(), sending })
  expect(sent).toEqual(['1'])
  const reason = '센터에 연결할 수 없습니다.'
  expect(failed).toEqual(['2', '3'].map((productOrderNo) => ({ productOrderNo, reason, again: true })))
})
