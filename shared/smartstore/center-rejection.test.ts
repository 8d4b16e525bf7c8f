import { expect, test } from 'vitest'
import { naverRejection, normalizeField, rejectionFingerprint } from './center-rejection'

test('a refused save tells names, codes and counts, and no value of the product', () => {
  const response = {
    invalidInputs: [
      { name: 'product.options[1].price', type: 'Range', message: '옵션가를 확인해 주세요.' },
      { name: 'product.options[0].price', type: 'Range', message: '옵션가를 확인해 주세요.' },
      'no object',
      { name: 7 },
    ],
    code: 'INVALID',
    message: '입력값을 확인해 주세요.',
  }
  const product = {
    name: '비밀 상품',
    leafCategoryId: 50_000_803,
    statusType: 'SALE',
    detailAttribute: { optionInfo: { optionUsable: 'true', optionCombinations: [{ price: 100 }, {}] } },
  }
  const rejection = naverRejection('sync', 400, response, { product })
  expect(rejection).toEqual({
    market: 'smartstore',
    task: 'sync',
    status: 400,
    fields: ['product.options[].price'],
    codes: ['Range', 'INVALID'],
    messages: ['옵션가를 확인해 주세요.', '입력값을 확인해 주세요.'],
    request: {
      method: 'PATCH',
      path: '/api/products',
      fields: ['detailAttribute', 'leafCategoryId', 'name', 'statusType'],
    },
    product: {
      categoryId: '50000803',
      statusType: 'SALE',
      optionUsable: false,
      optionCount: 2,
      shape:
        '{detailAttribute:{optionInfo:{optionCombinations:array,optionUsable:string}},leafCategoryId:number,name:string,statusType:string}',
    },
  })
})

test('whatever comes instead of an answer or a form still makes a report', () => {
  const names = Array.from({ length: 25 }, (_, index) => ({
    name: `field${String.fromCodePoint(97 + index)}`,
  }))
  expect(naverRejection('sync', 400, { invalidInputs: names }, undefined).fields).toHaveLength(20)
  expect(naverRejection('sync', 400, '<html>', { product: ['a list'] })).toMatchObject({
    fields: [],
    codes: [],
    request: { fields: [] },
    product: { shape: 'undefined' },
  })
})

test.each([
  ['product.images.3.url', 'product.images[].url'],
  [' product . name ', 'product.name'],
  ['products.12345678901', 'products[]'],
  ['a.1.2.b', 'a[][].b'],
])('%s is the input %s', (name, normal) => {
  expect(normalizeField(name)).toBe(normal)
})

test.each([
  [{ invalidInputs: [{ name: 'b' }, { name: 'a' }], code: 'X' }, 'smartstore.sync:rejected:a,b'],
  [{ code: 'X' }, 'smartstore.sync:rejected:code=X'],
  [{}, 'smartstore.sync:rejected:none'],
])('refusals with one cause are one incident: %j', (response, cause) => {
  expect(rejectionFingerprint(naverRejection('sync', 400, response, {}))).toBe(cause)
})
