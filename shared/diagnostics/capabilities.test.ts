import { existsSync } from 'node:fs'
import { expect, test } from 'vitest'
import { areaLabel, expectOf, findCapability, manifests, matchEndpoint, operationLabel } from './capabilities'
import { type EndpointEntry, matchEndpointIn } from './endpoints'

const entries = [
  { path: '/items/{id}' },
  { path: '/items/list' },
  { path: '/items/list', query: { method: 'x y' } },
  { path: '/items/list', host: 'apis' },
  { path: '/graphql', graphqlOperation: '^orderStatus$' },
  { path: '/twice', method: 'GET' },
  { path: '/twice', method: 'GET', notFoundOk: true },
].map((endpoint): EndpointEntry => ({ capability: 'c', mode: 'enforce', endpoint }))

test.each([
  [{ path: '/items/42' }, 0],
  [{ path: '/items/list' }, 1],
  [{ path: '/items/list?page=2&method=x+y&method=z' }, 2],
  [{ path: '/items/list?method=x%20y' }, 2],
  [{ path: '/items/list?method=%' }, 1],
  [{ path: '/items/list', host: 'apis' }, 3],
  [{ path: '/items/' }, undefined],
  [{ path: '/items' }, undefined],
  [{ path: '/Items/list' }, undefined],
  [{ path: '/graphql' }, undefined],
  [{ path: '/graphql', graphqlOperation: 'orderStatusList' }, undefined],
  [{ path: '/graphql', graphqlOperation: 'orderStatus' }, 4],
  [{ path: '/twice', method: 'get' }, 5],
  [{ path: '/twice', method: 'POST' }, undefined],
])('%j belongs to endpoint %s', (request, at) => {
  const match = matchEndpointIn(entries, { method: 'GET', ...request })
  expect(match).toBe(at === undefined ? undefined : entries[at])
})

const bulk = '/api/products-for-excel/channel-products/bulk'
test.each([
  ['POST', '/o/v3/graphql', 'placeOrderSeller', 'confirm'],
  ['POST', '/o/v3/graphql', 'orderStatus_ForOrderStatus', 'orders'],
  ['POST', '/o/v3/graphql', undefined, undefined],
  ['GET', `${bulk}?_action=excelSaveResult`, undefined, 'product-register'],
  ['GET', '/api/products/12345', undefined, 'product-form'],
  ['PATCH', '/api/products', undefined, 'product-form'],
  ['GET', '/api/products/list/search', undefined, undefined],
])('the center request %s %s (%s) serves %s', (method, path, graphqlOperation, name) => {
  expect(matchEndpoint('smartstore', { method, path, graphqlOperation })?.capability.name).toBe(name)
})

const seller = '/product/bruce/selleroffice/v1/product-list'
test.each([
  ['GET', 'apis', `${seller}/123/download-url`, 'products'],
  ['GET', 'apis', seller, undefined],
  ['POST', 'soffice', '/escrow/OrderCancelManageList2nd.tmall?method=getSellAjaxList', 'claims'],
  [
    'POST',
    'soffice',
    '/escrow/OrderCancelManageList2nd.tmall?method=orderCancelRequestManage',
    'claim-actions',
  ],
  ['GET', 'soffice', '/product/SellProductAction.tmall?method=getSellProductList', 'products'],
  ['POST', 'soffice', '/product/SellProductAction.tmall?method=updateProductSelStat', 'product-delete'],
  [
    'POST',
    'soffice',
    '/product/SellProductAjaxAction.tmall?method=updateProductHideListJSON&hideYN=Y',
    'product-delete',
  ],
])('the request %s %s %s of 11st serves %s', (method, host, path, name) => {
  expect(matchEndpoint('st11', { method, host, path })?.capability.name).toBe(name)
})

test('the bulk upload is judged by what it is asked for', () => {
  const expected = (action: string) =>
    matchEndpoint('smartstore', { method: 'GET', path: `${bulk}?_action=${action}` })?.endpoint.expect
  expect(expected('excelSaveResult')).toHaveProperty(['[].saved'])
  expect(expected('excelSave')).toBeUndefined()
})

test('automations need capabilities that exist, and reports name files that exist', () => {
  for (const { market, automations, capabilities } of Object.values(manifests)) {
    const needed = Object.values(automations).flat()
    expect(needed.filter((name) => findCapability(market, name) === undefined)).toEqual([])
    expect(capabilities.flatMap(({ code }) => code).filter((file) => !existsSync(file))).toEqual([])
  }
  expect(manifests.smartstore.automations['product-rotate']?.join(' ')).toBe(
    'account product-list product-statuses product-register product-form orders sales product-delete',
  )
})

test('people read names', () => {
  expect(operationLabel('smartstore', 'confirm')).toBe('발주확인')
  expect(operationLabel('app', 'auto-order')).toBe('자동 발주')
  expect(operationLabel('app', 'constructor')).toBeUndefined()
  expect(['kovela', 'app-settings', 'toss', 'constructor'].map(areaLabel)).toEqual([
    '코벨라 서버',
    '앱',
    '토스쇼핑',
    '앱',
  ])
})

test('a missing expectation is a fault of ours, not of the answer', () => {
  expect(expectOf('smartstore', 'account', '/api/login/channels')).toHaveProperty(['[].roleNo'])
  expect(() => expectOf('smartstore', 'account', '/api/nothing')).toThrow(
    '계약 기대값 없음: smartstore.account /api/nothing',
  )
})
