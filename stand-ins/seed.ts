/**
 * The sellers' world on which all stand-ins agree: who logs in where, and which stores belong to whom. Everybody in it
 * is made up, and so is every password.
 */

export interface NaverLogin {
  /** What the Naver ID page takes. */
  naverId: string
  /** What the commerce ID page takes, for the same person. */
  commerceId: string
  password: string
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

/** Signs in to the backend; all stores below are theirs. */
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
/** Has a store that the backend does not know yet: the one to add. */
export const saeromNaver: NaverLogin = {
  naverId: 'saerom_shop',
  commerceId: 'saerom@saeromshop.example',
  password: 'saerom-naver-1!',
}

export const hanaOwnerclan: OwnerclanLogin = { userName: 'hanamarket', password: 'hana-owner-1!' }
export const doriOwnerclan: OwnerclanLogin = { userName: 'dorihome', password: 'dori-owner-1!' }

/** The first two stand on one Naver account. */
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

export const tossStore = {
  storeId: 'store-hana-toss',
  title: '하나생활 토스점',
  toss: { merchantId: '410027', merchantName: '하나생활마켓' },
  ownerclan: hanaOwnerclan,
}

export const st11Store = {
  storeId: 'store-hana-st11',
  title: '하나생활 11번가점',
  st11: { sellerNo: '60310045', memberId: 'hanamarket11', nickname: '하나생활' },
  ownerclan: hanaOwnerclan,
}

/** Run from the web edition: the application lists it and leaves it alone until it is taken over. */
export const webStore = {
  storeId: 'store-dori-old',
  title: '도리네옛날가게',
  naverAccountId: 'ncp_dori_02',
  naver: doriNaver,
  ownerclan: doriOwnerclan,
}

/** Its account id in the seller center. */
export const storeToAdd = { title: '새롬상회', naverAccountId: 'ncp_saerom_01', naver: saeromNaver }
