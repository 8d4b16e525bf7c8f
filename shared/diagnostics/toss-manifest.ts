/*
 * Describes the toss requests as data: each endpoint record pairs a verb and a path with the shape
 * expected of the answer, and capabilities group these records with the source paths they concern.
 * The constants at the top hold path stems and type strings that several entries share, so a
 * change to one reaches each entry built from it. `automations` lists, for each automation, the
 * capabilities it depends on, by name. Everything is evaluated once on import, and no request is
 * made here.
 */
import { marketplaces } from '../market/marketplace'
import type { Capability, CapabilityEndpoint, CapabilityManifest } from './capability'
import { each, type Expectation } from './contract-shape'

/**
 * What an entry may set beyond verb, path and expectation. An entry without it carries neither
 * `host` nor `query`.
 */
type Extra = Pick<CapabilityEndpoint, 'host' | 'query'>

/**
 * The first call fixes the verb, the second describes one endpoint.
 * `post('/v3/shopping-internal/banish-words/check', { matchedBanishWords: 'array' })` gives a
 * record with `method: 'POST'`, that path and that expectation. `extra` is the third argument, so
 * an entry with a query but no expectation must pass `undefined` in between, as
 * `/v1/shopping-internal/delivery-companies` does.
 */
const asked =
  (method: string) =>
  (path: string, expect?: Expectation, extra: Extra = {}): CapabilityEndpoint => ({
    method,
    path,
    expect,
    ...extra,
  })

const get = asked('GET')
/**
 * The verb does not tell reading from writing: order histories and the claims list are also
 * fetched by POST, with paging in their answers.
 */
const post = asked('POST')
const put = asked('PUT')

/**
 * Goes with the paths under `/v3/shopping-merchant/`: the account check, the address list and the
 * sales figures. Other entries leave `host` unset, including those that merely have `merchants` or
 * `merchant-admin` somewhere in the path.
 */
const MERCHANT: Extra = { host: 'merchant' }
/**
 * Accepts a number or its text form. It is used for more than ids: the sales amounts and
 * `orderCount` rely on it too, so narrowing it for ids would also narrow those.
 */
const ID = 'string|number'
/**
 * Like `ID`, but `null` is accepted as well. Besides `nextCursor` it describes the inferred
 * `categoryId?` and the prices `recommendedPrice?` and `itemWinnerPrice?`. The sales items spell
 * out their own narrower cursor type, `string|null`, and do not follow changes made here.
 */
const CURSOR = 'string|number|null'

/**
 * Only for the v2 paths; the v1 paths under `products` are written out in full. In
 * `${PRODUCTS}/{productId}` only the part with the dollar sign is filled in, so the result is
 * `/v2/shopping-internal/products/{productId}`, with the placeholder kept as literal text.
 */
const PRODUCTS = '/v2/shopping-internal/products'
/**
 * Has neither a leading slash nor a version, because one entry puts `/v1/` before it and another
 * `/v2/`. Adding either here would break both paths.
 */
const CONSTRAINTS = 'shopping-internal/product-constraint-templates'
/**
 * `{targetType}` stays in the path as a literal placeholder. The entry for a single execution
 * appends a second one, giving a path that ends in `/{targetType}/executions/{executionId}`.
 */
const LISTS = '/v1/shopping-internal/excel-list-downloads/{targetType}/executions'
/**
 * Used like `LISTS`: POST on the stem itself, GET with `/{executionId}` added. This stem is v1 and
 * therefore cannot be built from `PRODUCTS`.
 */
const DOWNLOADS = '/v1/shopping-internal/products/download-excel-executions'
/**
 * The GET entry appends another `/v2`, so its path both starts and ends with a version, while the
 * POST entry uses the stem as it is. The two version parts are independent, and neither is a
 * leftover to be removed.
 */
const RETURN_PLACES = '/v2/shopping-internal/merchants/group-delivery/exchange-refund-location'
/**
 * For the requests that act on claims, with `{type}` left as a placeholder. The list of claims
 * lives under `/v1/shopping-order/orders/claims` and is written out separately, so changing this
 * stem does not move it.
 */
const CLAIMS = '/v3/shopping-order/orders/claims/{type}'
/**
 * Stem for the room list and for the messages of one room, which are read by GET and sent by POST
 * on the same path.
 */
const ROOMS = '/v3/shopping-chat/rooms'
/**
 * The entries built from this pass `MERCHANT` as well; a new one under this stem needs it too,
 * since the path does not set the host.
 */
const SALES = '/v3/shopping-merchant/sales-insights'

/**
 * One shape for four endpoints: the POST and the GET by id, for both `LISTS` and `DOWNLOADS`.
 * `status` is the only key without a question mark, so the same object can describe an execution
 * with or without a file address. Tightening a key for one of the four tightens it for the others.
 */
const execution: Expectation = {
  'executionId?': ID,
  status: 'string',
  'fileUrl?': 'string',
  'estimatedProcessingMinutes?': 'number',
}
/**
 * `each` takes a key prefix, a type and names separated by spaces. The prefix is empty here
 * because both lists sit at the top of the answer; for list items it is a text such as `items[].`.
 * Approval and collection share this one object.
 */
const claimResult = each('', 'array', 'failures? succeededClaimIds?')

/** The expectations are for the content of the envelope in which every answer comes. */
const observed = (
  name: string,
  label: string,
  endpoints: readonly CapabilityEndpoint[],
  code: readonly string[] = [],
): Capability => ({ name, label, mode: 'observe', endpoints, code })

/**
 * Keys such as `'items[].id'` are ordinary strings, so the compiler cannot check them against an
 * answer, and in an object literal a later spread replaces an equal key set before it. Each
 * capability here passes its source paths, although `observed` would accept none. `product-excel`,
 * `sales` and `price-management` are not named by any automation. The rotate automation needs
 * everything that registering needs plus `product-delete`, so a capability added to
 * `product-register` probably belongs in both lists.
 */
export const toss: CapabilityManifest = {
  market: 'toss',
  label: marketplaces.toss.name,
  capabilities: [
    observed(
      'account',
      '계정 확인',
      [
        get(
          '/v3/shopping-merchant/my-info-result',
          {
            merchantMappingInfo: 'array',
            'merchantMappingInfo[].merchantId': 'number',
            'merchantMappingInfo[].merchantName?': 'string',
            'merchantUser.id': 'number',
          },
          MERCHANT,
        ),
      ],
      ['main/toss/envelope.ts', 'main/toss/accounts/toss-accounts.ts', 'main/toss/accounts/account-check.ts'],
    ),
    observed(
      'orders',
      '주문 조회',
      [
        post('/v3/shopping-order/order/histories', {
          results: 'array',
          'results[].orderProductId': ID,
          'results[].orderProductStatus': 'string',
          'results[].orderId?': ID,
          ...each('results[].', 'string', 'productName? productManagementCode?'),
          paging: 'object',
          'paging.nextCursor?': CURSOR,
          'paging.totalCount?': 'number',
        }),
        get('/v1/shopping-order/merchants/{merchantId}/orderProducts/{orderProductId}', {
          'deliveryInfo?': 'object',
        }),
      ],
      ['main/toss/collection/toss-orders.ts', 'main/toss/collection/order-pages.ts', 'shared/toss/orders.ts'],
    ),
    observed(
      'claims',
      '취소·반품·교환 조회',
      [
        post('/v1/shopping-order/orders/claims', {
          claims: 'array',
          ...each('claims[].', 'number', 'id order.id order.orderProductId'),
          ...each('claims[].', 'string', 'status requestedDt product.name?'),
          paging: 'object',
          'paging.hasNext': 'boolean',
          'paging.pageNumber?': 'number',
        }),
      ],
      ['main/toss/collection/order-pages.ts', 'shared/toss/orders.ts'],
    ),
    observed(
      'order-status',
      '발주확인',
      [put('/v3/shopping-order/order/status-update', { failures: 'array', 'totalCount?': 'number' })],
      ['main/toss/actions/order-requests.ts', 'shared/toss/orders.ts'],
    ),
    observed(
      'shipping',
      '송장 등록',
      [
        get('/v1/shopping-order/delivery-companies', {
          '[]': 'object',
          '[].id?': 'number',
          ...each('[].', 'string', 'code name'),
        }),
        put('/v3/shopping-order/order/shipping-number'),
      ],
      ['main/toss/actions/order-requests.ts', 'shared/toss/orders.ts'],
    ),
    observed(
      'claim-actions',
      '취소·반품·교환 처리',
      [post(`${CLAIMS}/approve-request`, claimResult), post(`${CLAIMS}/collection`, claimResult)],
      ['main/toss/actions/order-requests.ts', 'main/toss/actions/toss-order-center.ts'],
    ),
    observed(
      'products',
      '상품 조회',
      [
        get('/v2/shopping-internal/product-items/grouped-by-products', {
          items: 'array',
          'items[].productId': 'number',
          ...each(
            'items[].',
            'string',
            'summaryStatus.status productInspectionStatus productManagementCode? productName?',
          ),
          'items[].productIsHide?': 'boolean',
          'items[].productItems?': 'array',
          'paging?': 'object',
          'paging?.nextCursor?': CURSOR,
          'paging?.totalCount?': 'number',
        }),
        get(`${PRODUCTS}/{productId}`, {
          id: 'number',
          ...each('productInfo.', 'string', 'productName productManagementCode inspectionStatus regTs?'),
          'productInfo.isHide?': 'boolean',
          'productInfo.searchTags?': 'array',
          'editableInfo.editableFields': 'array',
          'categoryInfo.leafCategoryId': 'number',
          items: 'array',
          'items[].productItemId': 'number',
          'items[].saleOptions': 'array',
          'items[].quantity?': 'number',
          'items[].isSoldOut?': 'boolean',
          productThumbnails: 'array',
          'productThumbnails[].productThumbnailUrl?': 'string',
          'productDescriptionHtml.productDescriptionHtml': 'string',
          ...each('', 'object', 'deliveryPolicy exchangeReturnPolicy'),
          'productMandatoryNotice.mandatoryNoticeItems': 'array',
        }),
        get(
          `${PRODUCTS}/{productId}/rejection-reasons`,
          each('', 'array', 'productReasons? imageReasons? itemReasons?'),
        ),
      ],
      ['main/toss/products/product-requests.ts', 'shared/toss/products/product.ts'],
    ),
    observed(
      'product-excel',
      '상품 엑셀 목록',
      [
        post(LISTS, execution),
        get(`${LISTS}/{executionId}`, execution),
        post(DOWNLOADS, execution),
        get(`${DOWNLOADS}/{executionId}`, execution),
      ],
      ['main/toss/products/product-export.ts', 'main/toss/products/catalog-workbook.ts'],
    ),
    observed(
      'product-write',
      '상품 등록·수정',
      [
        post(PRODUCTS),
        put(`${PRODUCTS}/{productId}`),
        put(
          '/v1/shopping-internal/product-items/update-hide-status',
          each('', 'array', 'failedProductIds failedItemIds'),
        ),
      ],
      [
        'main/toss/products/update-body.ts',
        'main/toss/products/product-sync.ts',
        'main/toss/registration/submission.ts',
        'shared/toss/registration/payload.ts',
      ],
    ),
    observed(
      'product-images',
      '상품 이미지 업로드',
      [post(`${PRODUCTS}/files/upload-url`, each('', 'string', 'fileUrl fileUploadUrl'))],
      ['main/toss/registration/product-pictures.ts'],
    ),
    observed(
      'product-delete',
      '상품 삭제',
      [post(`${PRODUCTS}/delete/by-product-ids`)],
      ['main/toss/products/deletion.ts'],
    ),
    observed(
      'categories',
      '카테고리 조회',
      [
        get(`${PRODUCTS}/categories/path`, {
          items: 'array',
          'items[].id': 'number',
          'items[].name': 'string',
          ...each('items[].', 'boolean', 'isLeaf? isHide?'),
          'items[].policy?': 'object',
        }),
        get(`${PRODUCTS}/categories/search`, {
          results: 'array',
          'results[].id': 'number',
          ...each('results[].', 'boolean', 'isLeaf? isHide?'),
          'results[].categoryPath?': 'string',
        }),
        post('/v1/shopping-internal/products/categories/inference', {
          'categoryId?': CURSOR,
          'categoryPath?': 'string|null',
        }),
      ],
      ['main/toss/registration/category-choice.ts', 'shared/toss/registration/category.ts'],
    ),
    observed(
      'register-rules',
      '등록 규칙 조회',
      [
        get(`/v1/${CONSTRAINTS}/categories/{categoryId}`, { templateId: 'number' }),
        get(`/v2/${CONSTRAINTS}/{templateId}`, {
          salesOptions: 'array',
          'salesOptions[].id': 'number',
          'salesOptions[].key': 'string',
          'salesOptions[].optionValueTemplate': 'object',
          ...each('', 'array', 'selectOneSaleOptions searchOptions? productNoticeInfoTemplateTypes?'),
        }),
        get('/v1/shopping-internal/products/categories/{categoryId}/notice-categories', {
          items: 'array',
          'items[].categoryCode': 'string',
        }),
        get('/v2/shopping-internal/notices', {
          items: 'array',
          'items[].id': 'number',
          'items[].title': 'string',
        }),
        post('/v3/shopping-internal/banish-words/check', { matchedBanishWords: 'array' }),
      ],
      ['main/toss/registration/product-form.ts', 'main/toss/products/product-requests.ts'],
    ),
    observed(
      'templates',
      '배송·반품 양식',
      [
        get('/v1/shopping-internal/delivery-templates', {
          items: 'array',
          'items[].id': 'number',
          'items[].templateName': 'string',
        }),
        post('/v1/shopping-internal/delivery-templates'),
        get('/v1/shopping-internal/exchange-refund-templates', {
          items: 'array',
          'items[].id': 'number',
          'items[].templateName': 'string',
          'items[].groupDeliveryLocationId?': 'number',
        }),
        post('/v1/shopping-internal/exchange-refund-templates'),
        get('/v1/shopping-internal/delivery-companies', undefined, { query: { filter: 'ENABLED' } }),
        get(`${RETURN_PLACES}/v2`, {
          items: 'array',
          'items[].id': 'number',
          'items[].address?': 'string',
          'paging?': 'object',
        }),
        post(RETURN_PLACES),
        get('/v1/shopping-logistics/blocked-region-policies', {
          'policies?': 'array',
          'policies?[].policyId': 'number',
        }),
        get('/v3/shopping-merchant/address', { '[]': 'object', '[].address?': 'string' }, MERCHANT),
      ],
      [
        'main/toss/templates/template-requests.ts',
        'main/toss/templates/toss-templates.ts',
        'shared/toss/template-inputs.ts',
        'shared/toss/template-rules.ts',
      ],
    ),
    observed(
      'inquiries',
      '고객 채팅 문의',
      [
        get(ROOMS, {
          items: 'array',
          'items[].roomId': 'number',
          'items[].isClosedSession': 'boolean',
          'items[].receiver?': 'object',
          paging: 'object',
        }),
        get(`${ROOMS}/{roomId}/messages`, {
          items: 'array',
          'items[].messageId': 'number',
          ...each('items[].', 'string', 'participantType? type? sentAt?'),
          paging: 'object',
        }),
        post(`${ROOMS}/{roomId}/messages`, { '[]': 'object', '[].messageId': 'number' }),
      ],
      ['main/toss/inquiries/toss-inquiries.ts', 'shared/toss/inquiries.ts'],
    ),
    observed(
      'sales',
      '매출 인사이트',
      [
        get(`${SALES}/data-freshness`, { '': 'string' }, MERCHANT),
        get(`${SALES}/summary`, each('', ID, 'gmv refundAmount enmv'), MERCHANT),
        get(
          `${SALES}/items`,
          {
            items: 'array',
            ...each('items[].', ID, 'gmv orderCount'),
            paging: 'object',
            'paging.nextCursor?': 'string|null',
          },
          MERCHANT,
        ),
      ],
      ['main/toss/sales.ts', 'shared/sales/figures.ts'],
    ),
    observed(
      'price-management',
      '가격관리·위너가',
      [
        get('/v3/shopping-internal/price-management/items', {
          items: 'array',
          ...each('items[].', 'number', 'id productId salePrice finalPrice'),
          ...each('items[].', CURSOR, 'recommendedPrice? itemWinnerPrice?'),
          'items[].isWinnerItem?': 'boolean',
          paging: 'object',
          'paging.hasNextPage': 'boolean',
        }),
        put('/v1/shopping-promotion/merchant-admin/price-management/price'),
      ],
      ['main/toss/products/winner-candidates.ts', 'main/toss/products/asked-edits.ts'],
    ),
  ],
  automations: {
    'order-collect': ['account', 'orders', 'claims'],
    'auto-order': ['account', 'orders', 'order-status'],
    'auto-invoice': ['account', 'orders', 'order-status', 'shipping'],
    'auto-cancel': ['account', 'orders', 'claims', 'claim-actions'],
    'product-register': [
      'account',
      'products',
      'product-write',
      'product-images',
      'categories',
      'register-rules',
      'templates',
    ],
    'product-delete': ['account', 'products', 'product-delete'],
    'product-rotate': [
      'account',
      'products',
      'product-write',
      'product-images',
      'product-delete',
      'categories',
      'register-rules',
      'templates',
    ],
    'product-stock': ['account', 'products', 'product-write'],
    inspection: ['account', 'products', 'product-write', 'product-delete'],
    inquiries: ['account', 'inquiries'],
  },
}
