import { beforeEach, expect, test } from 'vitest'
import { standInSmartstore } from '..'
import { koreanDay } from '../../korean-time'
import { hanaNaver } from '../../seed'
import { CENTER } from '../hosts'

const { center, account, logIn, orders, loginEndsDuring, executions } = standInSmartstore()
const [living, camping] = account(hanaNaver.naverId).channels
let cookies: Record<string, string> = {}

const likeAPage = {
  referer: `${CENTER}/o/v3/n/sale/delivery`,
  accept: 'application/json, text/plain, */*',
  'content-type': 'application/json',
}
const form = { ...likeAPage, 'content-type': 'application/x-www-form-urlencoded' }

async function ask(method: string, path: string, body: unknown = {}, headers = likeAPage) {
  const url = new URL(path, 'https://center.example')
  const { answer } = await center.handle({
    time: Date.now(),
    host: url.host,
    method,
    path: url.pathname,
    query: Object.fromEntries(url.searchParams),
    headers,
    cookies,
    body,
    bytes: Buffer.alloc(0),
  })
  const [, work] = /^(?:.*)NSI=([^;]+)/.exec(String(answer.headers['set-cookie'])) ?? []
  if (work) cookies = { ...cookies, NSI: work }
  return String(answer.headers['content-type']).includes('json')
    ? JSON.parse(String(answer.body))
    : answer.body
}

function list(operationName: string, type: string, fields: string, merchantNo = living?.merchantNo) {
  return ask('POST', '/o/v3/graphql', {
    operationName,
    query: `query ${operationName} { elements { ...row } } fragment row on ${type} { ${fields} }`,
    variables: {
      merchantNo,
      serviceType: 'MP',
      dateRange_from: String(Date.now() - 30 * 86_400_000),
      dateRange_to: String(Date.now()),
      paging_page: 1,
      paging_size: 100,
      sellerOrderSearchTypes: ['NORMAL_ORDER'],
    },
  })
}
const deliveries = async () => {
  const { data } = await list(
    'smartstoreFindDeliveriesByDetailConditions_ForSaleDelivery',
    'SaleDeliverySeller',
    'productOrderNo orderStatus placingOrderDateTime deliveryCompanyName deliveryInvoiceNo',
  )
  return data.deliveryList
}

const mutation = (operationName: string, numbers: string[], more = {}) => ({
  operationName,
  query: `mutation ${operationName} { x } fragment row on PlaceOrderResponseContent { success failureCode }`,
  variables: {
    X_OPERATOR_TYPE: '',
    X_OPERATOR_ID: '',
    X_OPERATOR_DISPLAY_ID: '',
    X_OPERATOR_DISPLAY_NAME: '',
    X_OPERATOR_IP_ADDRESS: '',
    data: { productOrderNoList: numbers },
    ...more,
  },
})
const confirm = async (operationName: string, ...numbers: string[]) => {
  const { data } = await ask('POST', '/o/v3/graphql', mutation(operationName, numbers))
  return data.result.contents
}

const today = koreanDay(Date.now()).replaceAll('-', '.')
const parcels = (...numbers: string[]): Record<string, unknown> =>
  Object.fromEntries(
    numbers.flatMap((number, index) =>
      Object.entries({
        productOrderId: number,
        deliveryMethodType: 'DELIVERY',
        searchOrderStatusType: 'DISPATCH_WAITING',
        deliveryCompanyCode: 'HANJIN',
        invoicingNo: '4455-6677',
        dispatchYmdt: today,
      }).map(([name, value]) => [`dispatchForms[${index}].${name}`, value]),
    ),
  )
const checkParcels = async (...numbers: string[]) => {
  const answer = await ask('POST', '/o/v3/oa/delivery/dispatch2', {
    onlyValidation: true,
    ...parcels(...numbers),
  })
  return [
    answer.bSuccess,
    ...answer.htReturnValue.results.map((row: { messageType: string }) => row.messageType),
  ]
}
const agreed = { onlyValidation: 'true', validationSuccess: 'true' }
const send = (...numbers: string[]) =>
  ask('POST', '/o/sale/delivery/dispatch2', { ...parcels(...numbers), ...agreed }, form)
const refund = (numbers: string[], more = {}) =>
  ask('POST', '/o/v3/oa/delivery/refund', { productOrderIds: numbers, onlyValidation: true, ...more })

const newOrder = () => orders.addPaid(living?.accountId ?? '')
const event = (name: string, productOrderNo: string) => center.events.get(name)?.run({ productOrderNo })

beforeEach(async () => {
  const { name, value } = logIn(hanaNaver.naverId)
  cookies = { [name]: value }
  await ask('GET', '/api/login/init')
})

test('an order is paid, confirmed, sent and delivered', async () => {
  const counters = () => ask('GET', '/api/v1/sellers/dashboards/pay/order-delivery')
  const before = await counters()
  const { productOrderNo } = newOrder()
  const row = async () => {
    const { elements } = await deliveries()
    return elements.find((element: { productOrderNo: string }) => element.productOrderNo === productOrderNo)
  }
  expect(await row()).toMatchObject({ orderStatus: 'DISPATCH_WAITING', placingOrderDateTime: null })
  expect(Number((await counters()).newOrderCases)).toBe(Number(before.newOrderCases) + 1)

  expect(await checkParcels(productOrderNo)).toEqual([false, 'ERROR'])
  const good = { success: true, failureCode: null }
  expect(await confirm('validatePlaceOrderSeller', productOrderNo)).toEqual([good])
  expect(await confirm('placeOrderSeller', productOrderNo)).toEqual([good])
  expect(await confirm('placeOrderSeller', productOrderNo)).toEqual([
    { success: false, failureCode: 'PLACE_ORDER_INVALID_PRODUCT_ORDER_STATUS' },
  ])

  expect(await checkParcels(productOrderNo)).toEqual([true, 'SUCCESS'])
  expect(await row()).toMatchObject({ orderStatus: 'DISPATCH_WAITING' })
  await send(productOrderNo)
  expect(await row()).toMatchObject({
    orderStatus: 'DELIVERING',
    deliveryCompanyName: '한진택배',
    deliveryInvoiceNo: '4455-6677',
  })
  expect(await checkParcels(productOrderNo)).toEqual([false, 'ERROR'])
  event('order-advances', productOrderNo)
  expect(await row()).toMatchObject({ orderStatus: 'DELIVERED' })
  expect(executions(productOrderNo)).toEqual({ confirmed: 2, dispatched: 1, approved: 0 })
})

test('a buyer cancels, and the order is over once the seller has approved', async () => {
  const order = newOrder()
  const { productOrderNo } = order
  expect(await refund([productOrderNo])).toMatchObject({ bSuccess: false })
  event('buyer-cancels', productOrderNo)
  expect(await refund([productOrderNo])).toMatchObject({ bSuccess: true })
  expect(order.claim).toBe('CANCEL_REQUEST')
  await refund([productOrderNo], { validationSuccess: true })
  expect(order).toMatchObject({ status: 'PAYED', claim: 'CANCELING' })
  event('order-advances', productOrderNo)
  expect(order).toMatchObject({ status: 'CANCELED', claim: 'CANCEL_DONE' })
})

test('of several orders one is refused, one passes with a warning, and one stays as it is in spite of a success', async () => {
  const [fine, refused, warned, dead] = [newOrder(), newOrder(), newOrder(), newOrder()]
  const all = [fine, refused, warned, dead]
  const numbers = all.map(({ productOrderNo }) => productOrderNo)
  refused.trouble = 'refused'
  warned.trouble = 'warned'
  dead.trouble = 'without-effect'
  const placed = await confirm('placeOrderSeller', ...numbers)
  expect(placed.map(({ success }: { success: boolean }) => success)).toEqual([true, false, true, true])
  expect(all.map(({ placedAt }) => placedAt !== undefined)).toEqual([true, false, true, false])

  for (const order of all) order.placedAt = 1
  expect(await checkParcels(...numbers)).toEqual([true, 'SUCCESS', 'ERROR', 'WARN', 'SUCCESS'])
  await send(...numbers)
  expect(all.map(({ status }) => status)).toEqual(['DELIVERING', 'PAYED', 'DELIVERING', 'PAYED'])

  for (const order of all) Object.assign(order, { status: 'PAYED', claim: 'CANCEL_REQUEST' })
  expect(await refund(numbers, { validationSuccess: true })).toMatchObject({ bSuccess: false })
  expect(all.map(({ claim }) => claim)).toEqual([
    'CANCELING',
    'CANCEL_REQUEST',
    'CANCELING',
    'CANCEL_REQUEST',
  ])
})

test('a login ends in the middle of an action, which then does nothing', async () => {
  const order = newOrder()
  loginEndsDuring(hanaNaver.naverId, 'POST /o/v3/graphql placeOrderSeller')
  await confirm('validatePlaceOrderSeller', order.productOrderNo)
  const answer = await ask('POST', '/o/v3/graphql', mutation('placeOrderSeller', [order.productOrderNo]))
  expect(answer).toMatchObject({ code: 'UNAUTHORIZED' })
  expect(order.placedAt).toBeUndefined()
})

const { 'dispatchForms[0].dispatchYmdt': _, ...undated } = parcels('1')
const nested = { onlyValidation: true, dispatchForms: [{ productOrderId: '1' }] }
const validation = '/o/v3/oa/delivery/dispatch2'
const execution = '/o/sale/delivery/dispatch2'
const approval = '/o/v3/oa/delivery/refund'
const checked = { onlyValidation: true }

test.each([
  ['that no page sent', validation, { ...checked, ...parcels('1') }, { ...likeAPage, referer: '' }],
  ['that accepts anything', validation, { ...checked, ...parcels('1') }, { ...likeAPage, accept: '*/*' }],
  ['that is no JSON', validation, { ...checked, ...parcels('1') }, form],
  ['for a check that would execute', validation, parcels('1')],
  ['with nested lines', validation, nested],
  ['with a missing field', validation, { ...checked, ...undated }],
  ['with the same order twice', validation, { ...checked, ...parcels('1', '1') }],
  ['that was not checked', execution, { ...parcels('1'), onlyValidation: 'true' }, form],
  ['that is no form', execution, { ...parcels('1'), ...agreed }],
  ['to check two cancellations at once', approval, { ...checked, productOrderIds: ['1', '2'] }],
  ['to cancel nothing', approval, { ...checked, productOrderIds: [] }],
  ['without the check of a cancellation', approval, { productOrderIds: ['1'], validationSuccess: true }],
])('the center refuses a request %s', async (_reason, path, body, headers = likeAPage) => {
  expect(await ask('POST', path, body, headers)).toMatchObject({
    code: expect.stringMatching('BAD_REQUEST|UNSUPPORTED_MEDIA_TYPE'),
  })
})

test.each([
  ['an operator', mutation('placeOrderSeller', ['1'], { X_OPERATOR_ID: undefined })],
  ['orders', mutation('placeOrderSeller', [])],
])('a confirmation without %s is refused', async (_reason, body) => {
  expect(await ask('POST', '/o/v3/graphql', body)).toMatchObject({ errors: [expect.anything()] })
})

test.each([
  ['the number of another store', 'productOrderNo', camping?.merchantNo],
  ['a field that the center does not know', 'productOrderNo colour', living?.merchantNo],
])('a list is refused for %s', async (_, fields, merchantNo) => {
  const answer = await list('orderStatus_ForOrderStatus', 'OrderStatusSeller', fields, merchantNo)
  expect(answer).toMatchObject({ errors: [{ message: expect.any(String) }], data: null })
})
