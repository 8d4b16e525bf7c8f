/*
 * Builds the st11 manifest as plain data once, when the module loads; no request is sent from
 * here. Small builders turn a path and some details into an endpoint record, and `observed` groups
 * those records with a label and a list of source paths into a capability. The `automations` part
 * then refers to capabilities by their name strings, so a capability that is renamed must be
 * renamed there too.
 */
import { marketplaces } from '../market/marketplace'
import type { Capability, CapabilityEndpoint, CapabilityManifest } from './capability'
import type { Expectation } from './contract-shape'

/**
 * Leaves out `method`, `host` and `path`, which the builder below fills in, so a details literal
 * that names one of them is rejected by the type check.
 */
type Details = Pick<CapabilityEndpoint, 'query' | 'expect' | 'mainChecked' | 'notFoundOk'>

/**
 * Works in two calls: the first fixes verb and host, the second adds the path.
 * `apis.get('/product/hulk/v2/product/{id}/detail', { notFoundOk: true })` becomes `{ method:
 * 'GET', host: 'apis', path: '/product/hulk/v2/product/{id}/detail', notFoundOk: true }`. Without
 * details the record has just the first three keys.
 */
const endpoint =
  (method: string, host: 'login' | 'apis' | 'soffice') =>
  (path: string, details: Details = {}): CapabilityEndpoint => ({ method, host, path, ...details })

/** The first label of each host's name. */
const login = { get: endpoint('GET', 'login') }
/**
 * A host offers only the verbs its endpoints below use, so a new verb needs an entry here before
 * it can be listed.
 */
const apis = {
  get: endpoint('GET', 'apis'),
  post: endpoint('POST', 'apis'),
  put: endpoint('PUT', 'apis'),
}
/** The seller office's own screens and their older requests. */
const office = { get: endpoint('GET', 'soffice'), post: endpoint('POST', 'soffice') }

/** Requests of the office's older parts are told apart by their `method`. */
const action = (method: string, expect?: Expectation): Details => ({ query: { method }, expect })

/**
 * Fixes `mode` to `'observe'` for each capability of this manifest. Source paths come before
 * endpoints here, whereas the helper of the same name in the toss manifest takes them last.
 */
const observed = (
  name: string,
  label: string,
  code: readonly string[],
  endpoints: readonly CapabilityEndpoint[],
): Capability => ({ name, label, mode: 'observe', endpoints, code })

/**
 * Part of every capability below except `account`, either directly or through `ORDERS` and
 * `ACTIONS`. These paths are plain strings, so the compiler does not notice when a source file
 * moves.
 */
const PAGE = 'main/st11/center/st11-page.ts'
/**
 * Shared by the capabilities that read, write and delete products.
 */
const CATALOG = 'main/st11/products/catalog.ts'
const EDITS = ['main/st11/products/product-details.ts', 'main/st11/products/product-edits.ts']
/**
 * Kept apart from `REGISTRATION` because `categories` lists this path without the upload and
 * completion paths.
 */
const REQUESTS = 'main/st11/registration/requests.ts'
/**
 * Holds three paths: `REQUESTS`, then `main/st11/registration/upload.ts` and
 * `main/st11/registration/completions.ts` from the map.
 */
const REGISTRATION = [
  REQUESTS,
  ...['upload', 'completions'].map((name) => `main/st11/registration/${name}.ts`),
]
/**
 * `orders` and `claims` hold this same array, so a path added here appears in both.
 */
const ORDERS = [PAGE, 'main/st11/collection/order-lists.ts', 'shared/st11/orders.ts']
/**
 * One array for the three capabilities that act on orders: `order-status`, `shipping` and
 * `claim-actions`.
 */
const ACTIONS = [PAGE, 'main/st11/actions/order-requests.ts', 'main/st11/collection/order-refs.ts']

/**
 * A path alone does not identify an endpoint. `/escrow/OrderCancelManageList2nd.tmall` stands here
 * three times: as POST with `getSellAjaxList`, as GET with `getCancelMainInfoCnt`, and as POST
 * with `orderCancelRequestManage`. Where an entry needs both an action and `mainChecked`, the
 * result of `action` is spread into a new object, since `action` itself sets only `query` and
 * `expect`.
 */
export const st11: CapabilityManifest = {
  market: 'st11',
  label: marketplaces.st11.name,
  capabilities: [
    observed(
      'account',
      '계정 확인',
      ['main/st11/session-response.ts', 'main/st11/accounts/account-check.ts'],
      [
        login.get('/auth/webapi/seller/authorization', {
          expect: { resultCode: 'string', login: 'boolean', seller: 'boolean' },
        }),
        apis.get('/product/bruce/selleroffice/v1/main/login-seller', {
          expect: { memberId: 'string', sellerNo: 'number', 'sellerNickName?': 'string' },
        }),
      ],
    ),
    observed(
      'addresses',
      '출고지·반품지·발송예정일',
      [PAGE, 'main/st11/center/addresses.ts', 'main/st11/center/address-parser.ts'],
      [
        apis.get('/product/bruce/selleroffice/v1/delivery/default-address', {
          expect: { outAddressSequence: 'number', inAddressSequence: 'number' },
        }),
        office.get('/register/addrSearch.tmall', { mainChecked: true }),
        apis.get('/product/bruce/selleroffice/v1/delivery/send-close', {
          expect: { '[]': 'object', '[].prdInfoTmpltNo': 'number', '[].prdInfoTmpltNm': 'string' },
        }),
        apis.post('/product/bruce/selleroffice/v1/delivery/send-close'),
        apis.get('/product/bruce/selleroffice/v1/seller/return-change-cost'),
      ],
    ),
    observed(
      'products',
      '상품 조회',
      [PAGE, 'main/st11/product-list-query.ts', CATALOG, 'main/st11/products/product-export.ts'],
      [
        office.get('/product/SellProductAjaxAction.tmall', { mainChecked: true }),
        office.get('/product/SellProductAction.tmall', {
          ...action('getSellProductList'),
          mainChecked: true,
        }),
        apis.get('/product/hulk/v2/product/{id}/detail', { notFoundOk: true }),
        apis.get('/product/bruce/selleroffice/v1/product-list/', {
          expect: { '[]': 'object', '[].requestId': 'string', '[].status': 'string' },
        }),
        apis.post('/product/bruce/selleroffice/v1/product-list/request-download', { mainChecked: true }),
        apis.get('/product/bruce/selleroffice/v1/product-list/{id}/download-url', { mainChecked: true }),
      ],
    ),
    observed(
      'product-write',
      '상품 등록·수정',
      [PAGE, CATALOG, ...EDITS, 'main/st11/products/asked-edits.ts', ...REGISTRATION],
      [
        office.post('/product/UnitProductRegAjaxAction.tmall', action('uploadBulkProduct')),
        apis.put('/product/hulk/v2/product/{id}/update'),
        apis.post('/product/hulk/v2/productCleansing/prdNm'),
        apis.get('/product/bruce/selleroffice/v1/seller'),
        apis.get('/product/bruce/selleroffice/v1/notifications'),
      ],
    ),
    observed(
      'categories',
      '카테고리 조회',
      [PAGE, REQUESTS],
      [
        apis.get('/product/bruce/selleroffice/v1/category/search/recommend-by-product-name'),
        apis.get('/product/bruce/selleroffice/v1/category/{id}/detail', { notFoundOk: true }),
        apis.get('/product/bruce/selleroffice/v1/category/authority/{id}'),
        apis.get('/product/bruce/selleroffice/v1/category/{id}/constraints'),
      ],
    ),
    observed(
      'product-delete',
      '상품 판매중지(삭제)',
      [PAGE, CATALOG, 'main/st11/products/deletion.ts', 'main/st11/products/stop-sale.ts'],
      [
        office.post('/product/SellProductAction.tmall', { mainChecked: true }),
        office.post('/product/SellProductAjaxAction.tmall', {
          ...action('updateProductHideListJSON'),
          mainChecked: true,
        }),
      ],
    ),
    observed('orders', '주문 조회', ORDERS, [
      office.get(
        '/escrow/OrderingLogisticsAction.tmall',
        action('getOrderLogisticsList', { orderingLogistics: 'array', totalCount: 'number' }),
      ),
      apis.get('/product/bruce/selleroffice/v1/main/escrow-delivery'),
    ]),
    observed('claims', '취소·반품·교환 조회', ORDERS, [
      office.post(
        '/escrow/OrderCancelManageList2nd.tmall',
        action('getSellAjaxList', { dataList: 'array', totalCount: 'number' }),
      ),
      apis.get('/my11st/seller/claim/counts'),
      office.get('/escrow/OrderCancelManageList2nd.tmall', action('getCancelMainInfoCnt')),
    ]),
    observed('order-status', '발주확인', ACTIONS, [
      office.post('/escrow/OrderCancelManage.tmall', action('setOrderConfirmProcesss')),
    ]),
    observed('shipping', '송장 등록', ACTIONS, [
      office.post('/escrow/shipping/getInvoiceList.tmall', action('insertSendFinishProcess')),
    ]),
    observed('claim-actions', '취소·반품·교환 처리', ACTIONS, [
      office.post('/escrow/OrderCancelManageList2nd.tmall', action('orderCancelRequestManage')),
    ]),
  ],
  automations: {
    'order-collect': ['account', 'orders', 'claims'],
    'auto-order': ['account', 'orders', 'order-status'],
    'auto-invoice': ['account', 'orders', 'order-status', 'shipping'],
    'auto-cancel': ['account', 'orders', 'claims', 'claim-actions'],
    'product-register': ['account', 'addresses', 'categories', 'product-write', 'products'],
    'product-stock': ['account', 'products', 'product-write'],
    'product-delete': ['account', 'products', 'product-delete'],
    'product-rotate': ['account', 'addresses', 'categories', 'product-delete', 'product-write', 'products'],
  },
}
