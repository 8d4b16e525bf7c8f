import { type TossLogin, hanaToss, otherTossShop, saeromToss, tossStore, tossStoreToAdd } from '../seed'

/** What follows the right password. `wrong-password`: it is refused, as if its owner had changed it. */
export type LoginMode = 'ok' | 'identity-check' | 'wrong-password'

/** A shop as the account check lists it. */
interface TossShop {
  merchantId: number
  merchantName?: string
}

export interface Account extends TossLogin {
  userId: number
  mode: LoginMode
  shops: TossShop[]
}

const shop = ({ merchantId, merchantName }: { merchantId: string; merchantName: string }): TossShop => ({
  merchantId: Number(merchantId),
  merchantName,
})

export const seededAccounts = (): Account[] => [
  { ...hanaToss, userId: 88_001, mode: 'ok', shops: [shop(tossStore.toss), shop(otherTossShop)] },
  { ...saeromToss, userId: 88_002, mode: 'ok', shops: [shop(tossStoreToAdd)] },
]
