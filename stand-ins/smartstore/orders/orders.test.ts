import { expect, test } from 'vitest'
import { standInSmartstore } from '..'
import { koreanDay } from '../../korean-time'
import { hanaNaver } from '../../seed'

const { center, account, logIn, orders } = standInSmartstore()
const [living, camping] = account(hanaNaver.naverId).channels
const { name, value } = logIn(hanaNaver.naverId)
let cookies: Record<string, string> = { [name]: value }

async function ask(method: string, path: string, body: unknown = {}) {
  const url = new URL(path, 'https://center.example')
  const { answer } = await center.handle({
    time: Date.now(),
    host: url.host,
    method,
    path: url.pathname,
    query: Object.fromEntries(url.searchParams),
    headers: {},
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
const confirm = async (operationName: string, productOrderNo: string) => {
  const { data } = await ask('POST', '/o/v3/graphql', {
    operationName,
    query: `mutation ${operationName} { x } fragment row on PlaceOrderResponseContent { success failureCode }`,
    variables: {
      X_OPERATOR_TYPE: '',
      X_OPERATOR_ID: '',
      X_OPERATOR_DISPLAY_ID: '',
      X_OPERATOR_DISPLAY_NAME: '',
      X_OPERATOR_IP_ADDRESS: '',
      data: { productOrderNoList: [productOrderNo] },
    },
  })
  return data.result.contents[0]
}

test('an order is paid, confirmed, sent and delivered', async () => {
  await ask('GET', '/api/login/init')
  const counters = () => ask('GET', '/api/v1/sellers/dashboards/pay/order-delivery')
  const before = await counters()
  const { productOrderNo } = orders.addPaid(living?.accountId ?? '')
  const row = async () => {
    const { elements } = await deliveries()
    return elements.find((element: { productOrderNo: string }) => element.productOrderNo === productOrderNo)
  }
  expect(await row()).toMatchObject({ orderStatus: 'DISPATCH_WAITING', placingOrderDateTime: null })
  expect(Number((await counters()).newOrderCases)).toBe(Number(before.newOrderCases) + 1)

  const form = {
    'dispatchForms[0].productOrderId': productOrderNo,
    'dispatchForms[0].deliveryMethodType': 'DELIVERY',
    'dispatchForms[0].searchOrderStatusType': 'DISPATCH_WAITING',
    'dispatchForms[0].deliveryCompanyCode': 'HANJIN',
    'dispatchForms[0].invoicingNo': '4455-6677',
    'dispatchForms[0].dispatchYmdt': koreanDay(Date.now()).replaceAll('-', '.'),
  }
  const validate = () => ask('POST', '/o/v3/oa/delivery/dispatch2', { onlyValidation: true, ...form })
  expect(await validate()).toMatchObject({
    bSuccess: false,
    htReturnValue: { results: [{ messageType: 'ERROR', resultKey: productOrderNo }] },
  })
  expect(await confirm('validatePlaceOrderSeller', productOrderNo)).toEqual({
    success: true,
    failureCode: null,
  })
  expect(await confirm('placeOrderSeller', productOrderNo)).toMatchObject({ success: true })
  expect(await confirm('placeOrderSeller', productOrderNo)).toEqual({
    success: false,
    failureCode: 'PLACE_ORDER_INVALID_PRODUCT_ORDER_STATUS',
  })

  expect(await validate()).toMatchObject({ bSuccess: true })
  expect(await row()).toMatchObject({ orderStatus: 'DISPATCH_WAITING' })
  await ask('POST', '/o/sale/delivery/dispatch2', { ...form, validationSuccess: 'true' })
  expect(await row()).toMatchObject({
    orderStatus: 'DELIVERING',
    deliveryCompanyName: '한진택배',
    deliveryInvoiceNo: '4455-6677',
  })
  center.events.get('order-advances')?.run({ productOrderNo })
  expect(await row()).toMatchObject({ orderStatus: 'DELIVERED' })
})

test('a buyer cancels, and the order is over once the seller has approved', async () => {
  const order = orders.addPaid(living?.accountId ?? '')
  const { productOrderNo } = order
  const refund = (more = {}) =>
    ask('POST', '/o/v3/oa/delivery/refund', {
      productOrderIds: [productOrderNo],
      onlyValidation: true,
      ...more,
    })
  expect(await refund()).toMatchObject({ bSuccess: false })
  center.events.get('buyer-cancels')?.run({ productOrderNo })
  expect(await refund()).toMatchObject({ bSuccess: true })
  expect(order.claim).toBe('CANCEL_REQUEST')
  await refund({ validationSuccess: true })
  expect(order).toMatchObject({ status: 'PAYED', claim: 'CANCELING' })
  center.events.get('order-advances')?.run({ productOrderNo })
  expect(order).toMatchObject({ status: 'CANCELED', claim: 'CANCEL_DONE' })
})

test.each([
  ['the number of another store', 'productOrderNo', camping?.merchantNo],
  ['a field that the center does not know', 'productOrderNo colour', living?.merchantNo],
])('a list is refused for %s', async (_, fields, merchantNo) => {
  const answer = await list('orderStatus_ForOrderStatus', 'OrderStatusSeller', fields, merchantNo)
  expect(answer).toMatchObject({ errors: [{ message: expect.any(String) }], data: null })
})
