import { isRecord } from '../../../shared/base/checks'
import type { Clock } from '../../base/clock'
import type { FileOf } from '../../base/state-file'
import { AccountRegistry, type NumberedSlot } from '../../market/account-registry'

export interface St11Seller {
  sellerNo: number
  memberId: string
  nickname?: string
}

export interface St11Slot extends NumberedSlot {
  /** The seller of the last login. Each account has one. */
  seller?: St11Seller
}

export type St11Slots = AccountRegistry<St11Slot>

/** The 11번가 accounts on this computer. */
export const openSt11Slots = (deps: { file: FileOf; clock: Clock }): St11Slots =>
  new AccountRegistry<St11Slot>({
    file: deps.file('st11-sessions.json'),
    clock: deps.clock,
    market: 'st11',
    labelled: '11번가 계정',
    complete: (slot, { seller }) => ({
      ...slot,
      seller: seller === undefined ? undefined : savedSeller(seller),
    }),
    shopsOf: ({ seller }) => (seller ? [seller.sellerNo] : []),
  })

function savedSeller(saved: unknown): St11Seller {
  const { sellerNo, memberId, nickname } = isRecord(saved) ? saved : {}
  if (typeof sellerNo !== 'number' || sellerNo <= 0 || typeof memberId !== 'string') {
    throw new TypeError('Not a seller')
  }
  return { sellerNo, memberId, nickname: typeof nickname === 'string' ? nickname : undefined }
}
