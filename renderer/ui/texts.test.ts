import { expect, test } from 'vitest'
import { countDraftChanges, keepEdited } from './drafts'
import { money, orderDate } from './formats'
import { sheetCells, sheetEntries } from './order-sheet'
import { ocStatusSuffix, ocStatusText } from './ownerclan-labels'
import { shortcutKey } from './shortcut-key'

test('amounts and times read the same everywhere', () => {
  expect([undefined, null, 0, -0, -1200, 1234567].map(money)).toEqual([
    '—',
    '—',
    '0원',
    '0원',
    '-1,200원',
    '1,234,567원',
  ])
  expect(orderDate(new Date(2026, 11, 31, 23, 59).getTime())).toBe('12-31 23:59')
  expect(orderDate(new Date(2026, 2, 5, 0, 7).getTime())).toBe('03-05 00:07')
})

test('a supplier badge names only a status that says something', () => {
  const statuses = [undefined, 'placed', 'shipped', 'returned', 'constructor']
  expect(statuses.map(ocStatusSuffix)).toEqual(['', '', ' · 출고', ' · returned', ' · constructor'])
  expect(['', 'placed', 'preparing', 'returned'].map(ocStatusText)).toEqual([
    '—',
    '발주됨',
    '배송준비',
    'returned',
  ])
})

test('an edited draft stays, an untouched one follows', () => {
  expect(keepEdited('a', 'a', undefined)).toBeUndefined()
  expect(keepEdited('mine', 'a', 'b')).toBe('mine')
  expect(
    countDraftChanges([
      [undefined, undefined],
      ['a', 'b'],
      [Number.NaN, Number.NaN],
    ]),
  ).toBe(1)
})

test('letters of a Korean keyboard are the keys they stand on', () => {
  const press = (key: string, code: string, shiftKey = false) =>
    // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- all that is read of it
    shortcutKey({ key, code, shiftKey } as KeyboardEvent)
  expect([press('ㅓ', 'KeyJ'), press('ㅃ', 'KeyQ', true), press('j', 'KeyJ'), press('/', 'Slash')]).toEqual([
    'j',
    'Q',
    'j',
    '/',
  ])
})

test('an order sheet fits into one row of a spreadsheet', () => {
  const product = { productOrderNo: '1', productName: '컵', option: '', quantity: 2, sellerProductCode: 'A1' }
  const sheet = {
    storeId: 's',
    orderNo: '20260101',
    receiverName: '이몽룡',
    receiverTelNo1: '010-1111-2222',
    receiverTelNo2: '',
    receiverZipCode: '04524',
    receiverIntegratedAddress: '',
    receiverDisplayBaseAddress: '서울시 중구',
    receiverDisplayDetailAddress: '3층',
    productOrderMemo: '문 앞에\r\n두세요\t부탁',
    individualCustomUniqueCode: '',
    products: [product, { ...product, productName: '접시', option: '흰색', quantity: 1 }],
  }
  const values = Object.fromEntries(sheetEntries(sheet))
  expect(values).toMatchObject({ '주소(통합)': '서울시 중구 3층', 상품명: '컵 / 접시', 수량: '2 / 1' })
  expect(sheetCells(sheet)).toHaveLength(14)
})
