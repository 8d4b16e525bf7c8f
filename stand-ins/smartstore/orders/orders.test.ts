import { beforeEach, expect, test } from 'vitest'
import { standInSmartstore } from '..'
import { koreanDay } from '../../korean-time'
import { hanaNaver } from '../../seed'
import { INIT, likeAPage, testCaller } from '../test-caller'

const { center, account, logIn, orders, loginEndsDuring, executions, protection } = standInSmartstore()
// Without a network between them, these tests ask faster than any program could.
protection.limit = { calls: Number.POSITIVE_INFINITY, withinMs: 0 }
const [living, camping] = account(hanaNaver.naverId).channels
const form = { ...likeAPage, 'content-type': 'application/x-www-form-urlencoded' }
/**
 * Replaced before each test; the helpers below read it when they are called, so they use the
 * current login.
 */
let ask: ReturnType<typeof testCaller>

const DAY_MS = 86_400_000
const ORDERS = 'orderStatus_ForOrderStatus'
const DELIVERIES = 'smartstoreFindDeliveriesByDetailConditions_ForSaleDelivery'

/** Arguments of a list, written as in a query. */
const everyDelivery =
  'orderStatus: ALL, detailedOrderStatus: ALL, sort_type: RECENTLY_ORDER_YMDT, sort_direction: DESC'
const shop = `merchantNo: "${living?.merchantNo}", serviceType: "MP"`
/**
 * Worked out once, when the tests load. The end lies a day ahead so that orders added while the
 * tests run still fall within the range.
 */
const month = `rangeType: PAY_COMPLETED, dateRange_from: "${Date.now() - 30 * DAY_MS}", dateRange_to: "${Date.now() + DAY_MS}"`

/**
 * Gives back the whole answer, errors included, for tests that expect a refusal. The arguments are
 * written into the query itself, so enum values stand without quotes.
 */
const list = (operationName: string, given: string, fields = 'productOrderNo') =>
  ask('POST', '/o/v3/graphql', {
    operationName,
    query: `query ${operationName} { list: ${operationName}(${given}) { elements { ${fields} } } }`,
    variables: {},
  })
/**
 * For queries that should succeed: it adds store and period and unwraps the elements. A refused
 * query has null as its data and would make this throw.
 */
const rows = async (operationName: string, given: string, fields?: string): Promise<any[]> => {
  const { data } = await list(operationName, `${shop}, ${month}, ${given}`, fields)
  return data.list.elements
}

const operator = ['TYPE', 'ID', 'DISPLAY_ID', 'DISPLAY_NAME', 'IP_ADDRESS'].map(
  (name) => `X_OPERATOR_${name}`,
)
/**
 * `more` is spread last and can therefore replace a variable; a test below uses this to take away
 * X_OPERATOR_ID, which the query declares as required.
 */
const mutation = (operationName: string, numbers: string[], more = {}) => ({
  operationName,
  query: `mutation ${operationName}(${operator.map((name) => `$${name}: String!`).join(', ')}, $data: PlaceOrderRequestInput) {
    result: ${operationName}(${[...operator, 'data'].map((name) => `${name}: $${name}`).join(', ')}) {
      contents { success failureCode }
    }
  }`,
  variables: {
    ...Object.fromEntries(operator.map((name) => [name, ''])),
    data: { productOrderNoList: numbers },
    ...more,
  },
})
/**
 * Serves both the check (validatePlaceOrderSeller) and the real confirmation (placeOrderSeller),
 * which differ only in their name. The result has one entry per order.
 */
const confirm = async (operationName: string, ...numbers: string[]) => {
  const { data } = await ask('POST', '/o/v3/graphql', mutation(operationName, numbers))
  return data.result.contents
}

/**
 * The dispatch form writes days with dots, as in 2030.05.01, while koreanDay separates them with
 * hyphens.
 */
const today = koreanDay(Date.now()).replaceAll('-', '.')
/**
 * Builds flat keys such as dispatchForms[0].productOrderId, numbered by the position of the order.
 * The center refuses the same data as a nested array, as a case below shows.
 */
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
/**
 * Asks for the check only. The first element is the verdict on the whole request and the rest are
 * one result per order, so a single good parcel gives [true, 'SUCCESS'].
 */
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
/**
 * Text rather than booleans, because these travel in a form. The center demands both before it
 * sends anything.
 */
const agreed = { onlyValidation: 'true', validationSuccess: 'true' }
/**
 * The real dispatch has another path than the check and is posted as a form instead of JSON.
 */
const send = (...numbers: string[]) =>
  ask('POST', '/o/sale/delivery/dispatch2', { ...parcels(...numbers), ...agreed }, form)
/**
 * Check and approval share one path. As it stands this only checks; with validationSuccess: true
 * in `more` it approves, although onlyValidation is still sent.
 */
const refund = (numbers: string[], more = {}) =>
  ask('POST', '/o/v3/oa/delivery/refund', { productOrderIds: numbers, onlyValidation: true, ...more })

const newOrder = () => orders.addPaid(living?.accountId ?? '')
/**
 * Runs an event of the center at once instead of waiting for it. A misspelt name does nothing and
 * raises no error, so the expectation that follows has to notice it.
 */
const event = (name: string, productOrderNo: string) => center.events.get(name)?.run({ productOrderNo })

// A new login each time keeps a test that ends its login from disturbing the next one.
beforeEach(async () => {
  ask = testCaller(center, logIn(hanaNaver.naverId))
  await ask('GET', INIT)
})

test('an order is paid, confirmed, sent and delivered', async () => {
  const counters = () => ask('GET', '/api/v1/sellers/dashboards/pay/order-delivery')
  const before = await counters()
  const { productOrderNo } = newOrder()
  const fields = 'productOrderNo orderStatus placingOrderDateTime deliveryCompanyName deliveryInvoiceNo'
  // The list is asked for newest first, so the first row is the order that was just added.
  const row = async () => (await rows(DELIVERIES, everyDelivery, fields))[0]
  expect(await row()).toMatchObject({ orderStatus: 'DISPATCH_WAITING', placingOrderDateTime: null })
  // newOrderCases arrives as text, so both sides are converted; adding 1 to the text itself would
  // append a digit.
  expect(Number((await counters()).newOrderCases)).toBe(Number(before.newOrderCases) + 1)

  // A parcel cannot be sent before the order is confirmed.
  expect(await checkParcels(productOrderNo)).toEqual([false, 'ERROR'])
  const good = { success: true, failureCode: null }
  expect(await confirm('validatePlaceOrderSeller', productOrderNo)).toEqual([good])
  expect(await confirm('placeOrderSeller', productOrderNo)).toEqual([good])
  // The first confirmation has changed the order, so repeating it fails with a code instead of
  // passing silently.
  expect(await confirm('placeOrderSeller', productOrderNo)).toEqual([
    { success: false, failureCode: 'PLACE_ORDER_INVALID_PRODUCT_ORDER_STATUS' },
  ])

  expect(await checkParcels(productOrderNo)).toEqual([true, 'SUCCESS'])
  // The check that has just succeeded must leave the order as it was.
  expect(await row()).toMatchObject({ orderStatus: 'DISPATCH_WAITING' })
  await send(productOrderNo)
  expect(await row()).toMatchObject({
    orderStatus: 'DELIVERING',
    deliveryCompanyName: '한진택배',
    deliveryInvoiceNo: '4455-6677',
  })
  // An order that is already on its way cannot be dispatched a second time.
  expect(await checkParcels(productOrderNo)).toEqual([false, 'ERROR'])
  event('order-advances', productOrderNo)
  expect(await row()).toMatchObject({ orderStatus: 'DELIVERED' })
  // Three checks of parcels and one dispatch give dispatched: 1, so checks are not counted as
  // executions.
  expect(executions(productOrderNo)).toEqual({ confirmed: 2, dispatched: 1, approved: 0 })
})

test('a buyer cancels, and the order is over once the seller has approved', async () => {
  const order = newOrder()
  const { productOrderNo } = order
  // Without a request from the buyer there is nothing to approve.
  expect(await refund([productOrderNo])).toMatchObject({ bSuccess: false })
  event('buyer-cancels', productOrderNo)
  expect(await refund([productOrderNo])).toMatchObject({ bSuccess: true })
  // The check alone leaves the claim where the buyer put it.
  expect(order.claim).toBe('CANCEL_REQUEST')
  await refund([productOrderNo], { validationSuccess: true })
  // Approval moves only the claim. The status stays PAYED until the order advances, so a caller
  // that looks at the status alone would not see the approval yet.
  expect(order).toMatchObject({ status: 'PAYED', claim: 'CANCELING' })
  event('order-advances', productOrderNo)
  expect(order).toMatchObject({ status: 'CANCELED', claim: 'CANCEL_DONE' })
})

test('of several orders one is refused, one passes with a warning, and one stays as it is in spite of a success', async () => {
  const [fine, refused, warned, dead] = [newOrder(), newOrder(), newOrder(), newOrder()]
  const all = [fine, refused, warned, dead]
  const numbers = all.map(({ productOrderNo }) => productOrderNo)
  // newOrder returns the object that the center itself works with, so setting its trouble changes
  // how the center treats the next requests.
  refused.trouble = 'refused'
  warned.trouble = 'warned'
  dead.trouble = 'without-effect'
  const placed = await confirm('placeOrderSeller', ...numbers)
  expect(placed.map(({ success }: { success: boolean }) => success)).toEqual([true, false, true, true])
  // The last order was reported as a success but has no placedAt. Only reading the order again
  // reveals that.
  expect(all.map(({ placedAt }) => placedAt !== undefined)).toEqual([true, false, true, false])

  // Marks all four as confirmed, so that the dispatch is tested apart from what the confirmation
  // left behind.
  for (const order of all) order.placedAt = 1
  // The leading true belongs to the request as a whole: it holds although the second order has an
  // ERROR. Callers have to read each result.
  expect(await checkParcels(...numbers)).toEqual([true, 'SUCCESS', 'ERROR', 'WARN', 'SUCCESS'])
  await send(...numbers)
  expect(all.map(({ status }) => status)).toEqual(['DELIVERING', 'PAYED', 'DELIVERING', 'PAYED'])

  // Puts all four back to paid with a cancellation requested, whatever the dispatch did to them.
  for (const order of all) Object.assign(order, { status: 'PAYED', claim: 'CANCEL_REQUEST' })
  // Unlike the dispatch, one refused order makes the whole answer false here, even though the
  // first and third are approved all the same.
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
  // Only the confirmation itself is named, so the login is still good during the validation that
  // comes before it.
  loginEndsDuring(hanaNaver.naverId, 'POST /o/v3/graphql placeOrderSeller')
  await confirm('validatePlaceOrderSeller', order.productOrderNo)
  const answer = await ask('POST', '/o/v3/graphql', mutation('placeOrderSeller', [order.productOrderNo]))
  expect(answer).toMatchObject({ code: 'UNAUTHORIZED' })
  expect(order.placedAt).toBeUndefined()
})

/**
 * Takes one field out of a complete parcel, so that this field is the only thing missing.
 */
const { 'dispatchForms[0].dispatchYmdt': _, ...undated } = parcels('1')
const nested = { onlyValidation: true, dispatchForms: [{ productOrderId: '1' }] }
const validation = '/o/v3/oa/delivery/dispatch2'
const execution = '/o/sale/delivery/dispatch2'
const approval = '/o/v3/oa/delivery/refund'
const checked = { onlyValidation: true }

// A row holds the end of the title, the path, the body and, where they differ from likeAPage, the
// headers. The answer has to carry one of two codes, so a refusal for another reason, such as a
// lost login, would fail the test.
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

// Here the refusal comes as a GraphQL errors array, not as a code like those above.
test.each([
  ['an operator', mutation('placeOrderSeller', ['1'], { X_OPERATOR_ID: undefined })],
  ['orders', mutation('placeOrderSeller', [])],
])('a confirmation without %s is refused', async (_reason, body) => {
  expect(await ask('POST', '/o/v3/graphql', body)).toMatchObject({ errors: [expect.anything()] })
})

test('the lists hold what they are asked for, in the order in which they are asked', async () => {
  const own = orders.of(living?.accountId ?? '')
  const numbers = (found: readonly { productOrderNo: string }[]) =>
    found.map(({ productOrderNo }) => productOrderNo)
  const gifts = own.filter(({ kind }) => kind === 'GIFTING')
  const kind = 'sellerOrderSearchTypes: [GIFTING], paging_size: 300'
  // Compares the sequence as well as the content: without a sort direction this list follows the
  // book, newest first.
  expect(numbers(await rows(ORDERS, kind))).toEqual(numbers(gifts))

  const all = `${everyDelivery}, paging_size: 100`
  // Page 2 of 100 rows corresponds to the index 100 to 199 of the store's own orders.
  expect(numbers(await rows(DELIVERIES, `${all}, paging_page: 2`))).toEqual(numbers(own.slice(100, 200)))
  // Repeats the list's default filter by hand: paid, and without a claim unless that claim was
  // rejected. The result has to fit on one page of 100, or the comparison below fails.
  const waiting = own.filter(
    ({ status, claim }) => status === 'PAYED' && (!claim || claim.endsWith('REJECT')),
  )
  // Oldest first, unless asked otherwise.
  expect(numbers(await rows(DELIVERIES, 'paging_size: 100'))).toEqual(numbers(waiting.toReversed()))
})

// The third value, where given, replaces the requested fields. The page of 101 rows is one above
// the limit of the delivery list; the order list would accept it.
test.each([
  ['the number of another store', `merchantNo: "${camping?.merchantNo}", serviceType: "MP", ${month}`],
  ['a field that the center does not know', `${shop}, ${month}`, 'productOrderNo colour'],
  ['no time', shop],
  ['a page that is too large', `${shop}, ${month}, paging_size: 101`],
  ['a status that the center does not know', `${shop}, ${month}, orderStatus: NEW`],
])('a list is refused for %s', async (_reason, given, fields?: string) => {
  expect(await list(DELIVERIES, given, fields)).toMatchObject({
    errors: [{ message: expect.any(String) }],
    data: null,
  })
})
