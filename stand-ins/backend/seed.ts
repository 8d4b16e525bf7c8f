/*
 * Builds what the backend starts with: one seller's account with its stores, settings and first
 * notification, and the pool of products. The stores come from the shared seed, and the products
 * from the table below and from `pooledGoods`, so ids and logins agree with the other users of
 * those sources. All times count back from the `now` that is passed in. The records are made anew
 * in each call, but some arrays and credentials inside them belong to the source tables, so
 * replace those instead of changing them in place.
 */
import type { Store } from '../../shared/stores/store-record'
import { DAY } from '../../shared/base/time'
import { type NewGoods, pooledGoods } from '../new-goods'
import { type SeededStore, seller, st11Store, stores, tossStore, webStore } from '../seed'
import { type Account, newAccount } from './account'
import type { PoolProduct } from './products'

type Seeded = Pick<SeededStore, 'storeId' | 'title' | 'ownerclan'>

/**
 * `market` is spread last and so overrides the defaults: the web store's `managedBy: 'web'`
 * replaces 'app'. The three price rates match the length that `PATCH /stores/:id` demands.
 */
const storeOf = ({ storeId, title, ownerclan }: Seeded, market: Partial<Store>): Store => ({
  storeId,
  title,
  status: 'active',
  managedBy: 'app',
  ownerclanUserName: ownerclan.userName,
  ownerclanPassword: ownerclan.password,
  serviceCenterPhone: '02-000-1234',
  phoneNumber: seller.phoneNumber,
  kakaoNotifyEnabled: true,
  priceRates: [1.6, 1.5, 1.4],
  area2extraFee: 5000,
  minMarginRate: 10,
  ...market,
})

const naver = (accountId: string): Partial<Store> => ({
  marketplaceType: 'naver',
  credentials: { naver: { accountId } },
})

/** One seller with stores on all three marketplaces, and one store that the web edition runs. */
export function seededAccount(now: number): Account {
  // Splits off the password, because `user` is sent to the client as it is on sign-in and by `GET
  // /user/me`.
  const { password, ...user } = seller
  const account = newAccount(user, password)
  account.stores.push(
    ...stores.map((store) => storeOf(store, naver(store.naverAccountId))),
    storeOf(tossStore, { marketplaceType: 'toss', credentials: { toss: tossStore.toss } }),
    storeOf(st11Store, { marketplaceType: 'st11', credentials: { st11: st11Store.st11 } }),
    // Like other old stores it has no `marketplaceType`, and its account id is not in `credentials`.
    storeOf(webStore, { managedBy: 'web', accountId: webStore.naverAccountId, autoOrderEnabled: true }),
  )
  // Kept under the store's id, by which the conversion route finds these settings and returns them
  // as `previous`. The margin of 12 differs from the 10 in the store record, so the two sources
  // can be told apart.
  account.webSettings.set(webStore.storeId, {
    autoOrderEnabled: true,
    minMarginRate: 12,
    autoRotateEnabled: false,
    autoRotateIntervalDays: 7,
    autoRotateCount: 50,
    autoFillEnabled: true,
    autoFillTargetCount: 800,
  })
  // Dated one day back, so a query whose `since` is later than that does not return it.
  account.notifications.push({
    notificationId: 'notice-welcome',
    createdAt: now - DAY,
    handler: 'human',
    type: 'announcement',
    title: '코벨라에 오신 것을 환영합니다',
    body: '스토어를 연결하면 주문을 한곳에서 처리할 수 있습니다.',
  })
  return account
}

/**
 * The category serves both as the name of the Naver category and as the core word of the title;
 * the tags serve as its keywords.
 */
const goods: readonly [productId: string, title: string, price: number, category: string, tags: string[]][] =
  [
    ['W0A1B2C', '접이식 캠핑 의자 경량 릴렉스 체어', 12_900, '캠핑의자', ['캠핑의자', '접이식의자']],
    ['W0A1B2D', '스테인리스 보온 텀블러 500ml', 8_400, '텀블러', ['텀블러', '보온컵']],
    ['W0A1B2E', '극세사 주방 행주 10장', 3_200, '행주', ['행주', '주방타월']],
    ['W0A1B2F', '무선 LED 센서등 3개입', 9_700, '센서등', ['센서등', '무드등']],
    ['W0A1B2G', '논슬립 옷걸이 30개 세트', 7_100, '옷걸이', ['옷걸이', '옷장정리']],
    ['W0A1B2H', '대용량 리빙박스 60L', 10_800, '리빙박스', ['리빙박스', '수납함']],
    ['W0A1B2J', '실리콘 조리도구 6종', 14_500, '조리도구세트', ['조리도구', '실리콘주걱']],
    ['W0A1B2K', '차량용 햇빛가리개 앞유리', 6_300, '햇빛가리개', ['햇빛가리개', '차량용품']],
  ]

/**
 * All of these start as 'valid', so each can be drawn at random until something changes its
 * status.
 */
export const seededProducts = (now: number): PoolProduct[] => [
  ...soldProducts(now),
  ...pooledGoods.map((goods) => newProduct(goods, now)),
]

/** The backend has prepared these. */
function newProduct({ code, name, cost, category, keywords, colours }: NewGoods, now: number): PoolProduct {
  // The first keyword becomes the core word and the rest stay keywords: ['a', 'b', 'c'] gives core
  // 'a' and keywords ['b', 'c'], while `tags` keeps all three. Without keywords the core is empty.
  // Option keys are the positions from 1 as text, the form that `followSupplier` writes as well.
  const [core = '', ...others] = keywords
  return {
    productId: code,
    title: name,
    price: cost,
    origin: '해외|아시아|중국',
    description: `<p>${name}</p>`,
    manufacturer: '한빛',
    certificateInformation: [],
    tags: keywords,
    options: colours.map((colour, index) => ({
      key: String(index + 1),
      price: cost,
      quantity: 1000,
      optionAttributes: [{ name: '색상', value: colour }],
    })),
    deliveryType: 'DELIVERY',
    deliveryFee: 3000,
    images: [`https://image.ownerclan.example/${code}-1.jpg`],
    naver: {
      category: { id: category.id, fullName: category.path },
      attributes: [],
      tags: keywords.map((text, index) => ({ code: 1000 + index, text })),
      manutags: [],
    },
    titleWords: { core, keywords: others, modifiers: ['튼튼한', '간편한'], specs: [] },
    status: 'valid',
    createdAt: now - 30 * DAY,
    updatedAt: now - DAY,
  }
}

/**
 * These have no options and no Naver tags, unlike the prepared ones. They all share one category
 * id whatever the category's name, so tell them apart by name or product id.
 */
const soldProducts = (now: number): PoolProduct[] =>
  goods.map(([productId, title, price, category, tags]) => ({
    productId,
    title,
    price,
    origin: '국내',
    description: `<p>${title}</p>`,
    manufacturer: '오너클랜',
    certificateInformation: [],
    tags,
    options: [],
    deliveryType: 'DELIVERY',
    deliveryFee: 3500,
    images: [`https://image.ownerclan.example/${productId}.jpg`],
    naver: { category: { id: '50000151', name: category }, attributes: [], tags: [], manutags: [] },
    titleWords: { core: category, keywords: tags, modifiers: [], specs: [] },
    status: 'valid',
    createdAt: now - 30 * DAY,
    updatedAt: now - DAY,
  }))
