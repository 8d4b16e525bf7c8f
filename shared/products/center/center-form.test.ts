import { describe, expect, test } from 'vitest'
import {
  type CenterForm,
  FORMAT_ERROR,
  optionInfoShape,
  saveBody,
  stockOnlyMismatch,
  stockOnlyQuantity,
  zeroAllStock,
  zeroSoldOutOptions,
} from './center-form'
import type { SoldOutOption } from './center-product'

const single = (product: object = {}): CenterForm => ({
  product: {
    id: 900001,
    name: '원목 의자',
    salePrice: 15_000,
    stockQuantity: 5,
    statusType: 'SALE',
    detailAttribute: {
      optionInfo: { optionUsable: false, options: null, optionCombinations: null, optionStandards: null },
    },
    ...product,
  },
  singleChannelProductMap: { a: 1 },
  leftOut: true,
})

const withRows = (...optionCombinations: object[]) =>
  single({
    detailAttribute: {
      optionInfo: { optionUsable: true, options: [{ groupName: '옵션' }], optionCombinations },
    },
  })

const soldOut = (key: string, ...values: string[]): SoldOutOption => ({
  key,
  attributes: values.map((value, index) => ({ name: `이름${index}`, value })),
})

describe('options that the supplier no longer has', () => {
  const form = withRows(
    { id: 1, optionName1: '빨강 / L', price: 0, stockQuantity: 5 },
    {
      id: 2,
      optionName1: 'L',
      optionName2: '파랑',
      price: 0,
      stockQuantity: 5,
      sellerManagerCode: ' QV_B2 ',
    },
    { id: 3, optionName1: '노랑', price: 0, stockQuantity: 0, sellerManagementCode: 'C3' },
    { id: 4, optionName1: '노랑', price: 0, stockQuantity: 7 },
  )

  test.each<{ name: string; option: SoldOutOption; zeroed: string[]; changed: boolean }>([
    { name: 'by the values in one name', option: soldOut('', 'L', '빨강'), zeroed: ['1'], changed: true },
    { name: 'not by a part of them', option: soldOut('', '빨강'), zeroed: [], changed: false },
    { name: 'by the values in any order', option: soldOut('', '파랑', 'L'), zeroed: ['2'], changed: true },
    { name: 'by the code without our prefix', option: soldOut('B2'), zeroed: ['2'], changed: true },
    { name: 'by the code with it', option: soldOut('QV_C3'), zeroed: ['3'], changed: false },
    { name: 'in every row', option: soldOut('', '노랑,'), zeroed: ['3', '4'], changed: true },
  ])('are found $name', ({ option, zeroed, changed }) => {
    const result = zeroSoldOutOptions(form, [option])
    expect(result).toMatchObject({ zeroed, changed, unmatched: zeroed.length > 0 ? [] : [option] })
    expect(zeroSoldOutOptions(result.body, [option])).toMatchObject({ zeroed, changed: false })
  })

  test('are no options of a product without any', () => {
    const option = soldOut('B2', '파랑')
    expect(zeroSoldOutOptions(single(), [option])).toMatchObject({ unmatched: [option], changed: false })
  })
})

test('the whole product goes off sale, and the form that was read stays as it was', () => {
  const form = withRows({ id: 1, stockQuantity: 5 }, { id: 2, stockQuantity: 0 })
  const { body, changed } = zeroAllStock(form)
  expect(changed).toBe(true)
  expect(body.product.stockQuantity).toBe(5)
  expect(JSON.stringify(body)).toContain('{"id":1,"stockQuantity":0}')
  expect(JSON.stringify(form)).toContain('{"id":1,"stockQuantity":5}')
  expect(body).toEqual({
    product: expect.anything(),
    savedTemplate: {},
    singleChannelProductMap: { a: 1 },
  })
  expect(zeroAllStock(body).changed).toBe(false)
  expect(zeroAllStock(single()).body.product.stockQuantity).toBe(0)
  // Options without a stock of their own.
  expect(zeroAllStock(withRows())).toMatchObject({ changed: true, body: { product: { stockQuantity: 0 } } })
})

test.each([
  undefined,
  { product: [] },
  single({ stockQuantity: '5' }),
  withRows({ id: 1 }),
  single({ detailAttribute: { optionInfo: { optionUsable: true, optionCombinations: null } } }),
])('a form that we do not know is refused: %j', (form) => {
  expect(() => zeroAllStock(form)).toThrow(FORMAT_ERROR)
})

test('a stock is changed alone only when nothing else differs and there are no options', () => {
  const { body } = zeroAllStock(single())
  expect(stockOnlyQuantity(single(), body)).toBe(0)
  expect(stockOnlyQuantity(single({ salePrice: 1 }), body)).toBeUndefined()
  expect(stockOnlyQuantity(body, body)).toBeUndefined()
  const form = withRows({ id: 1, stockQuantity: 0 })
  expect(
    stockOnlyQuantity(form, saveBody({ product: { ...form.product, stockQuantity: 0 } })),
  ).toBeUndefined()
})

test.each([
  [{ stockQuantity: 9 }, undefined],
  [{ stockQuantity: 9, salePrice: 1, name: '' }, ['side-effect', '재고 말고 바뀐 값: salePrice, name']],
  [{ stockQuantity: 5 }, ['unchanged', '재고 5 (기대 9)']],
  [{ stockQuantity: 9, statusType: 'OUTOFSTOCK' }, ['unchanged', '재고는 들어갔지만 품절 상태 그대로']],
])('a product that was to get stock 9 and has %j', (read, wrong) => {
  const expected = wrong && { kind: wrong[0], detail: wrong[1] }
  expect(stockOnlyMismatch(single(), single(read), 9)).toEqual(expected)
})

test('the log learns the shape of the options, and none of their values', () => {
  expect(optionInfoShape(withRows({ id: 1, optionName1: '비밀' }))).toBe(
    'optionUsable:boolean,options:[1]{groupName},optionCombinations:[1]{id|optionName1}',
  )
  expect(optionInfoShape(single())).toBe(
    'optionUsable:boolean,options:null,optionCombinations:null,optionStandards:null',
  )
  expect(optionInfoShape({ product: null })).toBe('none')
})
