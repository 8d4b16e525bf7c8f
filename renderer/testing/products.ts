/*
 * Supplies the products of the fake backend: counts for each store, previews for registering and
 * deleting, and the state and result of a registration. Values are computed from an index, so
 * lists of any length come out varied yet the same each time. `countProducts` changes a given
 * snapshot, while the `some...` functions build new records. The handlers and actions at the end
 * tie these to requests: the two previews honour the requested count, and the remaining actions
 * report success without changing any data.
 */
import { DAY, HOUR } from '../../shared/base/time'
import type { OrdersSnapshot } from '../../shared/orders/snapshot'
import type { DeletionPlan } from '../../shared/products/keeping/deletion-record'
import type {
  RegisterPreview,
  RegistrationProgress,
  RegistrationResult,
} from '../../shared/products/registration-record'
import type { SomeHandlers } from './fake-backend'
import { done } from './order-actions'

/**
 * Taken once when the module loads, so the ages below are measured from the same moment.
 */
const now = Date.now()

const goods = [
  '접이식 캠핑 의자 경량 릴렉스 체어',
  '스테인리스 보온 텀블러 500ml',
  '논슬립 옷걸이 30개 세트',
  '대용량 리빙박스 60L 뚜껑형 이불 보관함 투명 대형 정리함',
  '암막 커튼 창문형 2장',
  '밀폐 유리 반찬통 8개 세트',
  '무타공 욕실 수납 선반',
] as const

/**
 * Names repeat after seven goods and then get a number to stay distinct: index 0 is the plain
 * first name, index 7 is that name with 8호.
 */
const nameOf = (index: number) =>
  `${goods[index % goods.length]}${index < goods.length ? '' : ` ${index + 1}호`}`
/**
 * Writes the number in base 36 and pads it to six characters: index 0 is 100000, which is 255S and
 * becomes W00255S. Neighbouring indexes get neighbouring codes and no two are equal.
 */
const codeOf = (index: number) => `W${(100_000 + index).toString(36).toUpperCase().padStart(6, '0')}`

/** Gives each store its numbers of products. The third has not been read, the fourth only in part. */
export function countProducts({ stores }: OrdersSnapshot) {
  for (const [index, store] of stores.entries()) {
    // Spreads the totals without chance, between 101 and 1200: 1200, 869, 538, 207, then 976 once
    // the remainder wraps.
    const total = 1200 - ((index * 331) % 1100)
    const outOfStock = Math.round(total / 14)
    const suspension = index % 3 === 0 ? 12 : 0
    // Both records use the same parts, so they agree and add up. For the first store 86 are out of
    // stock and 12 suspended, which leaves 1102 of 1200 on sale.
    Object.assign(store, {
      productCountsAt: now - 2 * HOUR,
      productCounts: { onSale: total - outOfStock - suspension, outOfStock, modifyRequest: index % 4 },
      productStatuses: {
        total,
        sale: total - outOfStock - suspension,
        outOfStock,
        wait: 0,
        unadmission: 0,
        rejection: 0,
        suspension,
        close: 0,
        prohibition: 0,
      },
    })
  }
  // Runs after the loop, which would otherwise fill these fields again. The checks allow snapshots
  // with fewer than four stores.
  const [, , third, fourth] = stores
  if (third) Object.assign(third, { productCounts: undefined, productStatuses: undefined })
  if (fourth) Object.assign(fourth, { productStatuses: undefined })
}

/**
 * Only the candidates follow `count`; the excluded product, the limit and the room are fixed.
 * Prices rise by 3700 and wrap below 68,900: index 16 costs 68,100 and index 17 costs 11,800. The
 * option kind repeats after four products.
 */
export const somePreview = (count: number): RegisterPreview => ({
  candidates: Array.from({ length: count }, (_, index) => ({
    productId: codeOf(index),
    productName: nameOf(index),
    salePrice: 8900 + ((index * 3700) % 60_000),
    category: '생활/건강>수납/정리용품>수납박스',
    optionKind: (['none', 'single', 'multi', 'flat'] as const)[index % 4] ?? 'none',
  })),
  excluded: [{ productId: 'W0A1B2C', productName: '천연 소이캔들', reason: '이미 등록된 상품입니다.' }],
  limit: 10_000,
  room: 8716,
})

/**
 * The oldest product comes first: index 0 was registered 400 days ago and index 10 was registered
 * 399 days ago. Indexes 0, 6, 12 and so on are out of stock. The totals do not follow `count`.
 */
export const somePlan = (count: number): DeletionPlan => ({
  candidates: Array.from({ length: count }, (_, index) => ({
    id: String(9_000_000 + index),
    channelProductNo: String(5_000_000_000 + index),
    productName: nameOf(index),
    status: index % 6 === 0 ? 'OUTOFSTOCK' : 'SALE',
    price: 8900 + ((index * 3700) % 60_000),
    registeredAt: now - (400 - index / 10) * DAY,
  })),
  protected: 214,
  popular: 6,
  unverifiable: 0,
  popularProducts: 30,
  scanned: 1200,
  total: 1284,
  partial: false,
  soldProducts: 431,
  historyFrom: now - 730 * DAY,
})

/**
 * Eight registered, one failed and one excluded make the ten that `registrationOf` has as
 * requested.
 */
export const someResult: RegistrationResult = {
  registered: Array.from({ length: 8 }, (_, index) => ({
    productId: codeOf(index),
    productName: nameOf(index),
    originProductNo: String(9_100_000 + index),
  })),
  failed: [
    {
      productId: 'W0A1B2E',
      productName: '극세사 주방 행주',
      reason: '단위가격 표시 의무 카테고리인데 용량 정보가 없습니다',
    },
  ],
  excluded: [{ productId: 'W0A1B2C', reason: '이미 등록된 상품입니다.' }],
  replaced: 0,
  enrichPending: 0,
}

/**
 * `more` is spread last and overrides the defaults, so a caller names only what differs from a run
 * that has just begun. Here the start is the time of the call, not the shared `now`.
 */
export const registrationOf = (
  storeId: string,
  more: Partial<RegistrationProgress> = {},
): RegistrationProgress => ({
  storeId,
  state: 'running',
  stage: 'uploading',
  automatic: false,
  requested: 10,
  registered: 0,
  failed: 0,
  excluded: 1,
  enrichDone: 0,
  enrichTotal: 0,
  startedAt: Date.now(),
  ...more,
})

/** The products of the stores: everything that is asked for begins at once, and nothing runs yet. */
export const productHandlers: SomeHandlers = {
  productRegistration: { get: () => undefined },
  productDeletion: { get: () => undefined },
  productRotate: {
    // The last exchange deleted 50 and registered 48, so the two numbers can be told apart on the
    // page.
    get: () => ({
      nextAt: now + 3 * DAY,
      lastResult: { at: now - 2 * DAY, deleted: 50, registered: 48 },
    }),
  },
}

/**
 * The request has no known type here, so its shape is checked first. A request without `count`
 * gives 0 and thus an empty list; a text such as '10' becomes the number 10.
 */
const countIn = (request: unknown) =>
  typeof request === 'object' && request !== null && 'count' in request ? Number(request.count) : 0

export const productActions: SomeHandlers['actions'] = {
  // The list is as long as the request asks for, so choosing ten candidates on the page yields
  // ten.
  previewRandomProducts: async (_, request) => done(somePreview(countIn(request))),
  previewProductDeletion: async (_, request) => done(somePlan(countIn(request))),
  // Reports success with no data, and no registration starts by it. A picture of a running one has
  // to push the progress itself.
  addRandomProducts: async () => done(undefined),
  registerReviewedProducts: async () => done(undefined),
  registerByOwnerclanCodes: async () => done(undefined),
  deleteProducts: async () => done(undefined),
  deleteReviewedProducts: async () => done(undefined),
}
