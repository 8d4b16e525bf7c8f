import { describe, expect, it, test } from 'vitest'
import type { OrderSheet } from '../orders/order-line'
import { OwnerclanOrderError, classifyOrderError } from './order-error'
import { buildOwnerclanOrderInput } from './order-input'
import { resolveOrderOption, resolveTossOrderOption } from './order-option'
import type { OwnerclanItemOption } from './purchase-record'

/** `색상:빨강 크기:L` */
const option = (text: string, key?: number): OwnerclanItemOption => ({
  key,
  optionAttributes: text
    .split(' ')
    .filter(Boolean)
    .map((pair) => ({ name: pair.split(':')[0] ?? '', value: pair.split(':')[1] ?? '' })),
})

describe('the option that a buyer ordered', () => {
  const colors = [option('색상:빨강 크기:L'), option('색상:파랑 크기:L')]
  it.each<[string, OwnerclanItemOption[], string]>([
    ['크기: L / 색상:  빨강', colors, '빨강'],
    ['Color: 빨강 / Size: L', colors, '빨강'],
    ['', colors.slice(1), '파랑'],
    ['아무거나', [option('')], '옵션 없음'],
    ['색상: 빨강, 진한 / 크기: L', [option('색상:빨강"진한 크기:L')], '빨강"진한'],
  ])('%s', (text, options, value) => {
    expect(resolveOrderOption('W1A2B3C', text, options)[0]?.value ?? '옵션 없음').toBe(value)
  })

  it.each<[string, OwnerclanItemOption[], string, boolean]>([
    ['상의: 95 / 하의: 100', [option('상의:100 하의:95')], '실패', true],
    ['Size: L / Color: 빨강', colors, '실패', true],
    ['색상: 빨강/크기: L', colors, '실패', true],
    ['', colors, '실패', false],
    ['색상: 빨강 / 크기: L', [...colors, ...colors], '중복', false],
  ])('%s fits none for certain', (text, options, word, isMissing) => {
    let error: unknown
    try {
      resolveOrderOption('W1A2B3C', text, options)
    } catch (thrown) {
      error = thrown
    }
    expect(error).toMatchObject({
      code: 'OC_OPTION_MISMATCH',
      message: expect.stringContaining(`오너클랜 옵션 매칭 ${word} [W1A2B3C]: "${text}" / OC 후보: `),
      missingOption: isMissing ? { itemKey: 'W1A2B3C' } : undefined,
    })
  })

  it.each<[string | undefined, OwnerclanItemOption[], number | undefined]>([
    ['QV_12345', [option('크기:L', 12345), option('크기:M', 1)], 1],
    ['QV_0', [], 0],
    ['QV_W1A2B3C_1', [], 0],
    ['QV_0', [option('크기:L', 1)], undefined],
    ['12345', [option('크기:L', 12345)], undefined],
    [undefined, [], undefined],
  ])('by the code %s', (code, options, attributes) => {
    const resolve = () => resolveTossOrderOption('W1A2B3C', code, options).length
    if (attributes === undefined) expect(resolve).toThrow('토스 옵션 관리코드를')
    else expect(resolve()).toBe(attributes)
  })
})

const sheet: OrderSheet = {
  storeId: 's',
  orderNo: '1',
  receiverName: ' 김다솜 ',
  receiverTelNo1: ' ',
  receiverTelNo2: '010-0000-1111',
  receiverZipCode: '04001',
  receiverIntegratedAddress: '서울시 마포구 1 101호',
  receiverDisplayBaseAddress: '서울시 마포구 1',
  receiverDisplayDetailAddress: ' ',
  productOrderMemo: '',
  individualCustomUniqueCode: '',
  products: [
    {
      productOrderNo: '11',
      productName: '',
      option: '색상:빨강,크기:L',
      quantity: 2,
      sellerProductCode: 'W1A2B3C',
    },
  ],
}
const store = { title: '하나', serviceCenterPhone: '02-000-0000', marketplaceType: 'st11' } as const
const items = new Map([['W1A2B3C', { options: [option('색상:빨강 크기:L')] }]])

test('an order is sent to the receiver, with its number in both memos', () => {
  const { input, resolvedOptions } = buildOwnerclanOrderInput(sheet, ['11'], store, items)
  expect(input).toEqual({
    recipient: {
      name: '김다솜',
      phoneNumber: '010-0000-1111',
      destinationAddress: { addr1: '서울시 마포구 1', addr2: '', postalCode: '04001' },
    },
    sender: { name: '하나', phoneNumber: '02-000-0000' },
    products: [{ itemKey: 'W1A2B3C', quantity: 2, optionAttributes: ['빨강', 'L'] }],
    note: '1',
    sellerNote: '1',
    ordererNote: '',
  })
  expect(resolvedOptions).toEqual([
    { productOrderNo: '11', itemKey: 'W1A2B3C', text: '색상: 빨강 / 크기: L' },
  ])
})

it.each<[Partial<OrderSheet>, string[], string]>([
  [{ receiverTelNo2: '' }, ['11'], '수취인 전화번호가 없습니다'],
  [{}, ['11', '11'], '발주할 상품주문을 선택하세요.'],
  [{}, ['12'], '같은 주문의 상품주문만'],
  [{ products: [{ ...sheet.products[0]!, quantity: 1.5 }] }, ['11'], '상품 수량이 올바르지 않습니다.'],
  [{ products: [{ ...sheet.products[0]!, sellerProductCode: 'DM-1' }] }, ['11'], '오너클랜 상품이 아닙니다.'],
  [
    { products: [{ ...sheet.products[0]!, sellerProductCode: 'W999999' }] },
    ['11'],
    '[W999999]을 조회하지 못했습니다.',
  ],
])('nothing is sent with %j', (change, numbers, message) => {
  expect(() => buildOwnerclanOrderInput({ ...sheet, ...change }, numbers, store, items)).toThrow(message)
})

it.each([
  ['Gateway Timeout', 'timeout'],
  ['HTTP 504: x', 'gateway'],
  ['옵션 품절', 'option_mismatch'],
  ['품절된 상품입니다: W1A2B3C', 'stock'],
  ['충전 포인트가 부족합니다', 'insufficient_balance'],
  ['401 UNAUTHENTICATED', 'credential'],
  ['network fetch failed', 'network'],
  ['진행 중 주문의 배송지 정보를 다시 수집해 주세요.', 'network'],
  [Object.assign(new OwnerclanOrderError('OC_INPUT', '로그인 실패'), { cls: 'upstream' }), 'gateway'],
  [7, 'unknown'],
])('%s is a failure of the kind %s', (error, category) => {
  expect(classifyOrderError(error).category).toBe(category)
})

it('names the service that is down', () => {
  expect(classifyOrderError('HTTP 503: HTTP 503').message).toContain('오너클랜 서버')
  const ours = '코벨라 서버 요청에 실패했습니다. (HTTP 503)'
  expect(classifyOrderError(ours)).toEqual({ category: 'gateway', message: ours })
})
