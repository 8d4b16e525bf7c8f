import type { MarketArea } from '../../shared/market/marketplace'
import type { OrderBook } from '../../stand-ins/orders/order-book'
import type { Site } from '../../stand-ins/server'
import type { World } from './world'

/** A site and one of its routes. */
type Request = readonly [site: Site<any>, route: string]

export type Requests = ReturnType<typeof requestsOf>

/** Where the application asks each service for what. */
export function requestsOf({ smartstore, toss, st11, ownerclan, backend }: World) {
  const { center } = smartstore
  const { office } = st11
  const one = (site: Site<any>, route: string): readonly Request[] => [[site, route]]
  const graphql = (operation: string): Request => [center, `POST /o/v3/graphql ${operation}`]
  const supplier = (...operations: string[]) =>
    operations.map((operation): Request => [ownerclan.api, `POST /v1/graphql ${operation}`])
  const cancellations = 'POST /escrow/OrderCancelManageList2nd.tmall?method='
  return {
    smartstore: {
      orders: [
        graphql('orderStatus_ForOrderStatus'),
        graphql('smartstoreFindDeliveriesByDetailConditions_ForSaleDelivery'),
      ],
      /** Its list of orders tells of them. */
      claims: [graphql('orderStatus_ForOrderStatus')],
      confirming: [graphql('placeOrderSeller')],
      sending: one(center, 'POST /o/sale/delivery/dispatch2'),
      approving: one(center, 'POST /o/v3/oa/delivery/refund'),
      /** The list of them. */
      products: one(center, 'POST /api/products/list/search'),
      /** What is asked before a product is registered. */
      preparing: one(center, 'GET /api/product/shared/category-restrictions'),
      saving: one(center, 'PATCH /api/products'),
      /** What is asked of one question, besides the lists. */
      questions: [
        [center, 'GET /api/v3/contents/comments/:id/replies'],
        [center, 'POST /u/customerInquiry/inquiryComment/:id'],
      ] satisfies Request[],
      answering: [
        [center, 'POST /api/v3/contents/comments'],
        [center, 'POST /u/customerInquiry/commentAction'],
      ] satisfies Request[],
      everything: one(center, '* /*'),
    },
    toss: {
      orders: one(toss.api, 'POST /api-public/v3/shopping-order/order/histories'),
      claims: one(toss.api, 'POST /api-public/v1/shopping-order/orders/claims'),
      confirming: one(toss.api, 'PUT /api-public/v3/shopping-order/order/status-update'),
      sending: one(toss.api, 'PUT /api-public/v3/shopping-order/order/shipping-number'),
      approving: one(toss.api, 'POST /api-public/v3/shopping-order/orders/claims/cancel/approve-request'),
      products: one(toss.api, 'GET /api-public/v2/shopping-internal/product-items/grouped-by-products'),
      preparing: one(toss.api, 'POST /api-public/v1/shopping-internal/products/categories/inference'),
      saving: one(toss.api, 'PUT /api-public/v2/shopping-internal/products/:id'),
      questions: one(toss.api, 'GET /api-public/v3/shopping-chat/rooms/:roomId/messages'),
      answering: one(toss.api, 'POST /api-public/v3/shopping-chat/rooms/:roomId/messages'),
      everything: one(toss.api, '* /*'),
    },
    st11: {
      orders: one(office, 'GET /escrow/OrderingLogisticsAction.tmall'),
      claims: one(office, `${cancellations}getSellAjaxList&ver=2nd&listType=cancel`),
      confirming: one(office, 'POST /escrow/OrderCancelManage.tmall?method=setOrderConfirmProcesss'),
      sending: one(office, 'POST /escrow/shipping/getInvoiceList.tmall?method=insertSendFinishProcess'),
      approving: one(office, `${cancellations}orderCancelRequestManage`),
      products: one(office, 'GET /product/SellProductAjaxAction.tmall'),
      preparing: one(st11.apis, 'POST /product/hulk/v2/productCleansing/prdNm'),
      saving: one(st11.apis, 'PUT /product/hulk/v2/product/:id/update'),
      everything: one(office, '* /*'),
    },
    supplier: {
      items: supplier('item', 'itemsByKeys'),
      purchases: supplier('allOrders'),
      /** What a purchase would cost. */
      checking: supplier('SimulateCreateOrder'),
      buying: supplier('CreateOrder'),
      cancelling: supplier('CancelOrder', 'RequestOrderCancellation'),
      tokens: one(ownerclan.auth, 'POST /auth'),
      everything: one(ownerclan.api, '* /*'),
    },
    backend: { everything: one(backend.site, '* /*') },
  }
}

/** From now on a marketplace lists what stands in another book than the real one. Returns what ends it. */
export function listFrom(
  world: World,
  market: MarketArea,
  lists: readonly ('orders' | 'claims')[],
  of: OrderBook['of'],
): () => void {
  const book = world[market].orders
  const requests = new Set(lists.flatMap((list) => requestsOf(world)[market][list]))
  const ends = [...requests].map(([site, route]) =>
    site.fail(route, {
      before: () => void (book.of = of),
      change: () => void Reflect.deleteProperty(book, 'of'),
    }),
  )
  return () => ends.forEach((end) => end())
}
