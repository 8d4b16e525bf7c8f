import { createHash } from 'node:crypto'

const started = {
  app: `var commentRoutes = { list: '/api/v3/contents/comments/pages', answer: '/api/v3/contents/comments' }`,
  common: `var V2ApiRoute = { dispatch2: '/o/v3/oa/delivery/dispatch2', refund: '/o/v3/oa/delivery/refund' }
var dispatchRoute = '/o/sale/delivery/' + 'dispatch2', dispatchField = 'dispatchForms[', CANCEL_COMPLETE="refund"`,
  nsale: `var saleQueries = ['orderStatus_ForOrderStatus', 'smartstoreFindDeliveriesByDetailConditions_ForSaleDelivery']
var saleMutations = ['validatePlaceOrderSeller', 'placeOrderSeller']`,
  order: `var orderMutations = ['validatePlaceOrderSeller', 'placeOrderSeller']`,
  customerInquiry: `var inquiryRoutes = { list: '/u/customerInquiry/list', answer: '/u/customerInquiry/commentAction' }`,
}

export type SourceName = keyof typeof started

/** The center's own scripts. The application looks for known names in them to notice changes of the center early. */
export class Sources {
  readonly #texts = { ...started }

  text(name: SourceName) {
    return this.#texts[name]
  }

  version(name: SourceName) {
    return createHash('sha256').update(this.#texts[name]).digest('hex').slice(0, 16)
  }

  /** Changes a script, and with it its version. */
  change(name: SourceName, edit: (text: string) => string) {
    this.#texts[name] = edit(this.#texts[name])
  }
}
