/*
 * What is asked of the supplier. Its interface checks the names and types of variables, so these texts are run against
 * the same schema in the tests.
 */

const PRODUCT = `quantity price shippingType itemKey productName
  itemOptionInfo { optionAttributes { name value } price }
  trackingNumber shippingCompanyName shippedDate additionalAttributes { key value } taxFree`

const MONEY = `adjustments { reason price taxFree }
  transactions { key id kind status amount { currency value } createdAt updatedAt closedAt note }`

const ORDER = `key id status createdAt updatedAt note ordererNote sellerNote isBeingMediated
  products { ${PRODUCT} }
  shippingInfo { recipient { name phoneNumber } shippingFee }
  ${MONEY}`

const quoted = (text: string) => JSON.stringify(text)

export function allOrders(from: number, to: number, options: { after?: string; pages: boolean }): string {
  const after = options.after === undefined ? '' : `, after: ${quoted(options.after)}`
  return `{ allOrders(dateFrom: ${Math.floor(from)}, dateTo: ${Math.floor(to)}, first: 100${after}) {
  ${options.pages ? 'pageInfo { hasNextPage endCursor }' : ''}
  edges { node { ${ORDER} } }
} }`
}

export const item = (key: string): string => `{ item(key: ${quoted(key)}) {
  status price shippingFee shippingType options { key quantity optionAttributes { name value } price }
} }`

export const SIMULATE_CREATE_ORDER = `mutation SimulateCreateOrder($input: OrderInput!) {
  simulateCreateOrder(input: $input) {
    itemAmounts { amount itemKey } shippingAmount extraShippingFeeExists
  }
}`

export const CREATE_ORDER = `mutation CreateOrder($input: OrderInput!) {
  createOrder(input: $input) {
    key id
    products { ${PRODUCT} shippingCompanyCode }
    status
    shippingInfo {
      sender { name phoneNumber email }
      recipient { name phoneNumber destinationAddress { addr1 addr2 postalCode } }
      shippingFee
    }
    createdAt updatedAt note ordererNote sellerNote isBeingMediated
    ${MONEY}
  }
}`

export const UPDATE_ORDER_NOTES = `mutation UpdateOrderNotes($key: ID!, $input: OrderUpdateNotesInput!) {
  updateOrderNotes(key: $key, input: $input) { key }
}`

export const order = (key: string): string =>
  `{ order(key: ${quoted(key)}) { key status products { trackingNumber } } }`

export const cancelOrder = (key: string): string =>
  `mutation CancelOrder { cancelOrder(key: ${quoted(key)}) { key status } }`

export const requestOrderCancellation = (key: string, reason: string): string =>
  `mutation RequestOrderCancellation {
  requestOrderCancellation(key: ${quoted(key)}, input: { cancelReason: ${quoted(reason)} }) { key status }
}`
