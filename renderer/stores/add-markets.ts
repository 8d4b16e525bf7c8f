import type { StoreCredentials } from '../../shared/stores/store-record'
import type { IpcResult } from '../../shared/bridge-contract'
import { type Marketplace, type MarketplaceType, marketplaces } from '../../shared/market/marketplace'
import type { RegisteredStore } from '../../shared/market/registered-store'
import type { NaverAccountView, NaverChannelView } from '../../shared/smartstore/accounts'
import type { St11SellerView } from '../../shared/st11/accounts'
import type { TossMerchantView } from '../../shared/toss/accounts'
import { ask } from '../ui/bridge'

/** What can be added as a store: a SmartStore channel, a Toss merchant, the seller of an 11번가 account. */
export interface Shop extends RegisteredStore {
  key: string
  name: string
  credentials: StoreCredentials
  /** Shown between the name and the state. */
  details: string[]
}

/** A login of a seller center with its shops. */
export interface ShopAccount {
  slotKey: string
  heading: string
  shops: Shop[]
  /** Shown instead of the shops when the account is logged out. */
  loggedOut?: string
}

interface AddedLogin {
  slotKey: string
  alreadyLoggedIn: boolean
  /** Missing for marketplaces whose accounts are listed again after a login. */
  account?: ShopAccount
}

/** Everything about adding a store that differs between the marketplaces. */
export interface AddMarket extends Marketplace {
  loginNote: string
  alreadyLoggedIn: string
  loaded: string
  nothing: string
  /** Headings of the details. */
  columns: string[]
  /** An account has only one shop, so it is ticked at once. */
  single?: true
  /**
   * The accounts whose logins this computer keeps, where a marketplace lists them. That takes seconds for each, so
   * `checked` gets those that are ready.
   */
  listAccounts?: (checked: (accounts: ShopAccount[]) => void) => Promise<IpcResult<ShopAccount[]>>
  /** Opens a login window and waits until it has closed. */
  logIn: (slotKey?: string) => Promise<IpcResult<AddedLogin>>
}

async function reading<From, To>(
  answer: Promise<IpcResult<From>>,
  read: (data: From) => To,
): Promise<IpcResult<To>> {
  const result = await ask(answer)
  return result.ok ? { ok: true, data: read(result.data) } : result
}

const naverShop = ({ channelKey, accountId, name, roleLabel, ...registered }: NaverChannelView): Shop => ({
  key: channelKey,
  name,
  credentials: { naver: { accountId } },
  details: [accountId, roleLabel || '—'],
  ...registered,
})

const naverStates = { 'logged-in': '로그인됨', error: '확인 실패', 'logged-out': '로그인 필요' } as const

const naverAccount = ({ slotKey, label, state, channels, message }: NaverAccountView): ShopAccount => ({
  slotKey,
  heading: `${label} · ${naverStates[state]}`,
  shops: channels.map(naverShop),
  ...(state !== 'logged-in' && {
    loggedOut: message || '이 계정으로 로그인해 스마트스토어를 불러오세요.',
  }),
})

const tossShop = ({ merchantId, merchantName, ...registered }: TossMerchantView): Shop => ({
  key: merchantId,
  name: merchantName,
  credentials: { toss: { merchantId, merchantName } },
  details: [],
  ...registered,
})

const st11Shop = ({ sellerNo, memberId, nickname, ...registered }: St11SellerView): Shop => ({
  key: sellerNo,
  name: nickname || memberId,
  credentials: { st11: { sellerNo, memberId, nickname } },
  details: [],
  ...registered,
})

const addNaver: AddMarket = {
  ...marketplaces.naver,
  loginNote:
    '스마트스토어센터에 들어갈 때 쓰는 계정(커머스 ID 또는 네이버 아이디)으로 로그인하면, 그 계정이 관리하는 스마트스토어를 모두 불러옵니다. 로그인 창이 따로 열립니다.',
  alreadyLoggedIn: '이미 로그인된 계정입니다',
  loaded: '로그인한 계정의 스마트스토어를 불러왔습니다.',
  nothing: '추가할 수 있는 스마트스토어가 없습니다.',
  columns: ['판매자 계정 ID', '권한'],
  async listAccounts(checked) {
    const leave = kovela.smartstore.onAccountsChecked((accounts) => checked(accounts.map(naverAccount)))
    const answer = await reading(kovela.smartstore.listAccountChannels(), (accounts) =>
      accounts.map(naverAccount),
    )
    leave()
    return answer
  },
  logIn: (slotKey) =>
    reading(
      slotKey === undefined ? kovela.smartstore.loginNewAccount() : kovela.smartstore.loginAccount(slotKey),
      ({ slotKey: loggedIn, alreadyLoggedIn }) => ({ slotKey: loggedIn, alreadyLoggedIn }),
    ),
}

const addToss: AddMarket = {
  ...marketplaces.toss,
  loginNote:
    '토스쇼핑 판매자센터(파트너스) 계정으로 로그인하면, 그 계정에서 연결할 수 있는 상점을 불러옵니다. 로그인 창이 따로 열립니다.',
  alreadyLoggedIn: '이미 로그인된 계정입니다.',
  loaded: '토스쇼핑 상점을 불러왔습니다.',
  nothing: '이 계정에 연결된 상점이 없습니다.',
  columns: [],
  logIn: () =>
    reading(kovela.toss.loginNewAccount(), ({ slotKey, merchants, alreadyLoggedIn }) => ({
      slotKey,
      alreadyLoggedIn,
      account: { slotKey, heading: '토스쇼핑 상점', shops: merchants.map(tossShop) },
    })),
}

const addSt11: AddMarket = {
  ...marketplaces.st11,
  loginNote:
    '11번가 판매자센터(셀러오피스) 계정으로 로그인하면, 그 계정에서 연결할 수 있는 스토어를 불러옵니다. 로그인 창이 따로 열립니다.',
  alreadyLoggedIn: '이미 로그인된 계정입니다.',
  loaded: '11번가 스토어를 불러왔습니다.',
  nothing: '',
  columns: [],
  single: true,
  logIn: () =>
    reading(kovela.st11.loginNewAccount(), ({ slotKey, seller, alreadyLoggedIn }) => ({
      slotKey,
      alreadyLoggedIn,
      account: { slotKey, heading: '11번가 스토어', shops: [st11Shop(seller)] },
    })),
}

export const addMarkets: Readonly<Record<MarketplaceType, AddMarket>> = {
  naver: addNaver,
  toss: addToss,
  st11: addSt11,
}
