export interface GraphqlQuery {
  operationName: string
  query: string
}

/** The most orders that the center lists on a page. */
export const ORDER_PAGE_SIZE = 300

/** All kinds of orders. The center lists only those that are asked for. */
export const orderKinds = [
  'NORMAL_ORDER',
  'GIFTING',
  'TODAY_DISPATCH',
  'PRE_ORDER',
  'SUBSCRIPTION',
  'RENTAL',
  'ARRIVAL_GUARANTEE',
] as const
