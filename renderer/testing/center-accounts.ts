import type { NaverAccountView } from '../../shared/smartstore/accounts'
import type { St11AccountLogin } from '../../shared/st11/accounts'
import type { TossAccountLogin } from '../../shared/toss/accounts'

/** Seller-center logins: one of each state, with stores of each kind. */
export function someNaverAccounts(): NaverAccountView[] {
  const channel = (number: number, name: string, more = {}) => ({
    channelKey: `channel-${number}`,
    accountId: `ncp_1p2${number}4${number}`,
    name,
    roleLabel: number === 1 ? '주매니저' : '매니저',
    ...more,
  })
  return [
    {
      slotKey: 'slot-1',
      label: '네이버 계정 1',
      state: 'logged-in',
      channels: [
        channel(1, '달토끼상점', { registeredStoreId: 'store-1', registeredManagedBy: 'app' }),
        channel(2, '초승달문구'),
        channel(3, 'half_moon', {
          registeredStoreId: 'web-1',
          registeredTitle: '반달소품',
          registeredManagedBy: 'web',
        }),
      ],
    },
    { slotKey: 'slot-2', label: '네이버 계정 2', state: 'logged-out', channels: [] },
  ]
}

/** A finished login of a Toss account with these shops. */
export const someTossLogin = (...names: string[]): TossAccountLogin => ({
  slotKey: 'toss-1',
  alreadyLoggedIn: false,
  merchants: names.map((merchantName, index) => ({ merchantId: String(index + 1), merchantName })),
})

/** A finished login of an 11번가 account, which has one shop. */
export const someSt11Login = (): St11AccountLogin => ({
  slotKey: 'st11-1',
  alreadyLoggedIn: false,
  seller: { sellerNo: '60310072', memberId: 'saerom11', nickname: '새롬상회' },
})
