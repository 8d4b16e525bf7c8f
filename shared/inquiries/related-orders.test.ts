import { expect, test } from 'vitest'
import { someLine } from '../orders/some-line'
import { filledReply } from './related-orders'

test('a template tells a customer of no parcel that nobody knows', () => {
  const template = '{상품명}: {택배사} {송장번호}'
  expect(filledReply(template, '담요', undefined)).toBeUndefined()
  expect(filledReply(template, '담요', someLine({ deliveryCompanyName: 'CJ대한통운' }))).toBeUndefined()
  const sent = someLine({ deliveryCompanyName: 'CJ대한통운', invoiceNo: '688412337015' })
  expect(filledReply(template, '담요', sent)).toBe('담요: CJ대한통운 688412337015')
  expect(filledReply('{상품명} 재입고 예정입니다.', '담요', undefined)).toBe('담요 재입고 예정입니다.')
})
