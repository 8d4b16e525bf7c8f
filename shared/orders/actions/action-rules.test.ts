import { expect, test } from 'vitest'
import { cancelApproval, isCancelClaim } from './cancellation'
import { confirmation } from './confirmation'
import { getShippingCompanyCode } from '../delivery-company'
import { DISPATCH_UNCERTAIN, dispatchAfterConfirmation, eligibleDispatch, verifyDispatch } from './dispatch'
import { eligibleLines } from './eligible-lines'
import { someLine } from '../some-line'

const NOT_COLLECTED = '현재 수집된 스토어 주문이 아닙니다.'
const CLAIM = '클레임 진행 중인 주문입니다.'
const NOT_PAID = '결제 완료 상태의 주문이 아닙니다.'
const NUMBER = '송장번호는 영문·숫자·하이픈 4~30자로 입력하세요.'

const waiting = { deliveryOrderStatus: 'DISPATCH_WAITING' }
const lines = [
  someLine({ productOrderNo: 'new', ...waiting }),
  someLine({ productOrderNo: 'confirmed', placingOrderAt: 5, ...waiting }),
  someLine({ productOrderNo: 'shipped', productOrderStatus: 'DELIVERING', ...waiting }),
  someLine({ productOrderNo: 'cancel', claimStatus: 'CANCEL_REQUEST', ...waiting }),
  someLine({ productOrderNo: 'half-read' }),
  someLine({ productOrderNo: 'elsewhere', storeId: 'other', ...waiting }),
]

test('only paid, unconfirmed lines of the store are confirmed, each once', () => {
  const wanted = ['new', 'elsewhere', 'cancel', 'shipped', 'confirmed', 'new']
  expect(eligibleLines(lines, 's', wanted, confirmation.refusal)).toEqual({
    eligible: ['new'],
    skipped: [
      { productOrderNo: 'elsewhere', reason: NOT_COLLECTED, again: true },
      { productOrderNo: 'cancel', reason: CLAIM },
      { productOrderNo: 'shipped', reason: NOT_PAID },
      { productOrderNo: 'confirmed', reason: '이미 발주확인된 주문입니다.' },
    ],
  })
})

test.each([
  ['new', 'AB-12', 'CJGLS', undefined],
  ['confirmed', '1234', 'CJGLS', undefined],
  ['new', '123', 'CJGLS', NUMBER],
  ['new', '1'.repeat(31), 'CJGLS', NUMBER],
  ['new', '12 34', 'CJGLS', NUMBER],
  ['new', '12_34', 'CJGLS', NUMBER],
  ['new', '1234', 'UNKNOWN', '센터 택배사를 직접 선택하세요.'],
  ['half-read', '1234', 'CJGLS', '주문을 다시 수집한 뒤 시도하세요'],
  ['cancel', '1234', 'CJGLS', CLAIM],
  ['shipped', '1234', 'CJGLS', NOT_PAID],
  ['elsewhere', '1234', 'CJGLS', NOT_COLLECTED],
])(
  'the tracking number of %s, %s of %s: %s',
  (productOrderNo, trackingNumber, deliveryCompanyCode, reason) => {
    const items = [
      { productOrderNo, trackingNumber, deliveryCompanyCode },
      // Only the first number for a line counts, even when it is refused.
      { productOrderNo, trackingNumber: '9999', deliveryCompanyCode: 'HANJIN' },
    ]
    // Already the next day in Korea.
    const now = Date.UTC(2026, 0, 4, 15)
    const row = {
      productOrderNo,
      deliveryCompanyCode,
      invoiceNo: trackingNumber,
      searchOrderStatusType: 'DISPATCH_WAITING',
      dispatchYmdt: '2026.01.05',
    }
    expect(eligibleDispatch(lines, 's', items, now)).toEqual(
      reason === undefined
        ? { eligible: [row], skipped: [] }
        : {
            eligible: [],
            skipped: [{ productOrderNo, reason, ...(reason === NOT_COLLECTED && { again: true }) }],
          },
    )
  },
)

test('what could not be confirmed is not dispatched, and says why', () => {
  const rows = ['new', 'confirmed', 'failed', 'skipped', 'lost'].map((productOrderNo) => ({ productOrderNo }))
  const confirmation = {
    confirmed: ['new'],
    failed: [{ productOrderNo: 'failed', reason: 'F' }],
    skipped: [
      { productOrderNo: 'failed', reason: 'S' },
      { productOrderNo: 'skipped', reason: 'S' },
    ],
  }
  expect(dispatchAfterConfirmation(rows, lines, confirmation)).toEqual({
    rows: rows.slice(0, 2),
    failed: [
      { productOrderNo: 'failed', reason: 'F' },
      { productOrderNo: 'skipped', reason: 'S' },
      { productOrderNo: 'lost', reason: '발주확인 결과를 확인하지 못했습니다.', again: true },
    ],
  })
})

test.each([
  [{}, true],
  [{ productOrderStatus: 'PURCHASE_DECIDED' }, true],
  [{ productOrderStatus: 'PAYED' }, false],
  [{ deliveryOrderStatus: 'DISPATCH_WAITING' }, false],
  [{ invoiceNo: '12-34' }, true],
  [{ invoiceNo: '12345' }, false],
  [{ storeId: 'other' }, false],
])('a tracking number has arrived when the line shows it: %j', (change, arrived) => {
  const read = someLine({
    productOrderStatus: 'DELIVERING',
    deliveryOrderStatus: 'DELIVERING',
    invoiceNo: '1234',
    ...change,
  })
  const row = { productOrderNo: read.productOrderNo, invoiceNo: '1234' }
  const uncertain = [{ productOrderNo: read.productOrderNo, reason: DISPATCH_UNCERTAIN }]
  expect(verifyDispatch('s', [row], [read])).toEqual(
    arrived ? { registered: [read.productOrderNo], uncertain: [] } : { registered: [], uncertain },
  )
})

test.each([
  ['PAYED', 'CANCEL_REQUEST', { claim: true, eligible: true, settled: false }],
  ['DELIVERING', 'CANCEL_REQUEST', { claim: true, eligible: false, settled: false }],
  ['PAYED', 'CANCELING', { claim: true, eligible: false, settled: true }],
  ['PAYED', 'ADMIN_CANCEL_DONE', { claim: true, eligible: false, settled: true }],
  ['PAYED', 'CANCEL_REJECT', { claim: false, eligible: false, settled: false }],
  ['PAYED', 'CANCEL_WITHDRAW', { claim: false, eligible: false, settled: false }],
  ['PAYED', undefined, { claim: false, eligible: false, settled: false }],
  ['CANCELED', 'CANCEL_REJECT', { claim: true, eligible: false, settled: true }],
])('a cancellation of a line that is %s, %s', (productOrderStatus, claimStatus, expected) => {
  const line = someLine({ productOrderStatus, claimStatus })
  expect({
    claim: isCancelClaim(line),
    eligible: cancelApproval.refusal(line) === undefined,
    settled: cancelApproval.isDone(line),
  }).toEqual(expected)
})

test.each([
  ['CJ대한통운', 'CJGLS'],
  ['CJGLS', 'CJGLS'],
  ['L', 'AMZL'],
  ['범한판토스', 'PANTOS'],
  ['해외기타택', 'CH1'],
  ['해외기타택배', 'CH1'],
  ['초록마을', 'CHOROC'],
  ['cjgls', 'UNKNOWN'],
  ['CJ대한통운 ', 'UNKNOWN'],
  ['', 'UNKNOWN'],
])('the courier "%s" is %s', (name, code) => expect(getShippingCompanyCode(name)).toBe(code))
