import { type NaverLogin, doriNaver, hanaNaver, saeromNaver, storeToAdd, stores, webStore } from '../seed'

/** A store in the seller center, as `/api/login/channels` lists it. */
export interface Channel {
  accountId: string
  accountNo: number
  /** For some sellers the center sends both as numbers, for others as text. */
  roleNo: number | string
  channelNo: number | string
  channelName: string
  roleGroupType: 'MASTER' | 'MANAGER' | 'SUB_MANAGER'
  accountStatusType: string
  /** Stands only in the state of the delivery page; the order lists need it. */
  merchantNo: string
  /** On the delivery page of some stores the state is JSON inside a string. */
  stateAsText?: boolean
}

/** What follows the right password. `wrong-password`: it is refused, as if its owner had changed it. */
export type LoginMode = 'ok' | 'two-factor' | 'wrong-password' | 'captcha'

export interface Account extends NaverLogin {
  mode: LoginMode
  channels: Channel[]
}

const channel = (number: number, accountId: string, channelName: string, more: Partial<Channel> = {}) => ({
  accountId,
  accountNo: 100_200_300 + number,
  roleNo: 7_001_000 + number,
  channelNo: 500_600_700 + number,
  channelName,
  roleGroupType: 'MASTER' as const,
  accountStatusType: 'NORMAL',
  merchantNo: String(510_000_000 + number),
  ...more,
})

/** `more`: further stores of the first account. */
export function seededAccounts(more: readonly string[] = []): Account[] {
  const [living, camping, home] = stores
  return [
    {
      ...hanaNaver,
      mode: 'ok',
      channels: [
        channel(1, living.naverAccountId, living.title),
        channel(2, camping.naverAccountId, camping.title, {
          roleNo: '7001002',
          channelNo: '500600702',
          roleGroupType: 'MANAGER',
          stateAsText: true,
        }),
        ...more.map((accountId, index) => channel(100 + index, accountId, accountId)),
      ],
    },
    {
      ...doriNaver,
      mode: 'ok',
      channels: [
        channel(3, home.naverAccountId, home.title),
        channel(5, webStore.naverAccountId, webStore.title),
      ],
    },
    { ...saeromNaver, mode: 'ok', channels: [channel(4, storeToAdd.naverAccountId, storeToAdd.title)] },
  ]
}

/** The text in the captcha's picture. */
export const CAPTCHA = '7K2P9'

type Admission = 'in' | 'two-factor' | 'captcha' | 'refused'

export function admit(account: Account | undefined, password: string, captcha: string): Admission {
  if (account?.password !== password || account.mode === 'wrong-password') return 'refused'
  if (account.mode === 'captcha') return captcha.toUpperCase() === CAPTCHA ? 'in' : 'captcha'
  return account.mode === 'two-factor' ? 'two-factor' : 'in'
}
