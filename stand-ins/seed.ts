/**
 * The sellers, their logins and their stores, the same for all stand-ins. All of them are made up, passwords included.
 */

export interface NaverLogin {
  /** Login name on the Naver ID page. */
  naverId: string
  /** Login name of the same person on the commerce ID page. */
  commerceId: string
  password: string
}

/** A login at 11번가, with the only shop that it has. */
export interface St11Login {
  loginId: string
  password: string
  sellerNo: string
  memberId: string
  nickname: string
}

export interface OwnerclanLogin {
  userName: string
  password: string
}

export interface SeededStore {
  storeId: string
  title: string
  /** The account id of its channel in the SmartStore seller center. */
  naverAccountId: string
  naver: NaverLogin
  ownerclan: OwnerclanLogin
}

/** The account at the backend that has all the stores below. */
export const seller = {
  email: 'hana@hanamarket.example',
  password: 'hana-kovela-1!',
  name: '김하나',
  phoneNumber: '010-0000-1234',
}

export const hanaNaver: NaverLogin = {
  naverId: 'hana_market',
  commerceId: 'hana@hanamarket.example',
  password: 'hana-naver-1!',
}
export const doriNaver: NaverLogin = {
  naverId: 'dori_home',
  commerceId: 'dori@dorihome.example',
  password: 'dori-naver-1!',
}
/** Has `storeToAdd`, which the backend does not know yet. */
export const saeromNaver: NaverLogin = {
  naverId: 'saerom_shop',
  commerceId: 'saerom@saeromshop.example',
  password: 'saerom-naver-1!',
}

export const hanaSt11: St11Login = {
  loginId: 'hanamarket11',
  password: 'hana-st11-1!',
  sellerNo: '60310045',
  memberId: 'hanamarket11',
  nickname: '하나생활',
}
/** Its shop is not in the application yet. */
export const saeromSt11: St11Login = {
  loginId: 'saerom11',
  password: 'saerom-st11-1!',
  sellerNo: '60310072',
  memberId: 'saerom11',
  nickname: '새롬상회',
}

export const hanaOwnerclan: OwnerclanLogin = { userName: 'hanamarket', password: 'hana-owner-1!' }
export const doriOwnerclan: OwnerclanLogin = { userName: 'dorihome', password: 'dori-owner-1!' }

/** The first two belong to one Naver account. */
export const stores = [
  {
    storeId: 'store-hana-living',
    title: '하나생활마켓',
    naverAccountId: 'ncp_hana_01',
    naver: hanaNaver,
    ownerclan: hanaOwnerclan,
  },
  {
    storeId: 'store-hana-camping',
    title: '하나캠핑창고',
    naverAccountId: 'ncp_hana_02',
    naver: hanaNaver,
    ownerclan: hanaOwnerclan,
  },
  {
    storeId: 'store-dori-home',
    title: '도리네살림',
    naverAccountId: 'ncp_dori_01',
    naver: doriNaver,
    ownerclan: doriOwnerclan,
  },
] as const satisfies readonly SeededStore[]

/** An account at the Toss seller center. */
export interface TossLogin {
  email: string
  password: string
}

export const hanaToss: TossLogin = { email: 'toss@hanamarket.example', password: 'hana-toss-1!' }
/** Has `tossStoreToAdd`, which the backend does not know yet. */
export const saeromToss: TossLogin = { email: 'toss@saeromshop.example', password: 'saerom-toss-1!' }

export const tossStore = {
  storeId: 'store-hana-toss',
  title: '하나생활 토스점',
  toss: { merchantId: '410027', merchantName: '하나생활마켓' },
  ownerclan: hanaOwnerclan,
}

/** The other shop of the same account. It is in the seller center only. */
export const otherTossShop = { merchantId: '410028', merchantName: '하나캠핑창고' }
export const tossStoreToAdd = { merchantId: '410090', merchantName: '새롬상회' }

export const st11Store = {
  storeId: 'store-hana-st11',
  title: '하나생활 11번가점',
  st11: { sellerNo: hanaSt11.sellerNo, memberId: hanaSt11.memberId, nickname: hanaSt11.nickname },
  ownerclan: hanaOwnerclan,
}

/** Run by the web edition: the application lists it, but does nothing for it until it is converted. */
export const webStore = {
  storeId: 'store-dori-old',
  title: '도리네옛날가게',
  naverAccountId: 'ncp_dori_02',
  naver: doriNaver,
  ownerclan: doriOwnerclan,
}

/** In the seller center only: tests and the demo add it to the application. */
export const storeToAdd = { title: '새롬상회', naverAccountId: 'ncp_saerom_01', naver: saeromNaver }
