import { recordOf } from '../../../shared/base/checks'
import type { Clock } from '../../base/clock'
import type { FileOf } from '../../base/state-file'
import { AccountRegistry, type NumberedSlot } from '../../market/account-registry'

/** A shop that a seller's account manages. */
interface TossMerchant {
  merchantId: number
  merchantName: string
}

/** Who is logged in to the seller center. */
export interface TossAccount {
  merchantUserId: number
  merchants: TossMerchant[]
}

/** What the last login has shown of the account is missing before the first one. */
export interface TossSlot extends NumberedSlot, Partial<Pick<TossAccount, 'merchantUserId'>> {
  merchants: TossMerchant[]
}

export type TossSlots = AccountRegistry<TossSlot>

/** The Toss accounts on this computer. */
export const openTossSlots = (deps: { file: FileOf; clock: Clock }): TossSlots =>
  new AccountRegistry<TossSlot>({
    file: deps.file('toss-sessions.json'),
    clock: deps.clock,
    market: 'toss',
    labelled: '토스 계정',
    complete: (slot, { merchantUserId, merchants = [] }) => {
      if (!Array.isArray(merchants)) throw new TypeError('No list of shops')
      if (merchantUserId !== undefined && typeof merchantUserId !== 'number')
        throw new TypeError('Not a user')
      return { ...slot, merchantUserId, merchants: merchants.map(savedMerchant) }
    },
    shopsOf: ({ merchants }) => merchants.map(({ merchantId }) => merchantId),
  })

function savedMerchant(saved: unknown): TossMerchant {
  const merchant = merchantIn(saved)
  if (merchant === undefined) throw new TypeError('Not a shop')
  return merchant
}

/** Toss sends no name for some shops. */
export function merchantIn(value: unknown): TossMerchant | undefined {
  const { merchantId, merchantName } = recordOf(value)
  if (typeof merchantId !== 'number' || !Number.isFinite(merchantId) || merchantId <= 0) return undefined
  const isNamed = typeof merchantName === 'string' && merchantName.trim() !== ''
  return { merchantId, merchantName: isNamed ? merchantName : `토스쇼핑 상점 ${merchantId}` }
}
