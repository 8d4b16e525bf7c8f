import { isRecord, recordOf } from '../../../shared/base/checks'
import { CodedError } from '../../base/errors'
import { isMerchantId, type TossMerchant } from './toss-sessions'

/** Who is logged in to the seller center. */
export interface TossAccount {
  merchantUserId: number
  merchants: TossMerchant[]
}

/** Reads the answer to the account check. */
export function accountIn(payload: unknown): TossAccount {
  const { merchantUser, merchantMappingInfo } = recordOf(payload)
  const { id } = recordOf(merchantUser)
  if (typeof id !== 'number' || !Array.isArray(merchantMappingInfo)) {
    throw new CodedError('ACCOUNT_ANSWER', '토스쇼핑 계정 응답 형식이 변경되었습니다.', { cls: 'drift' })
  }
  return { merchantUserId: id, merchants: merchantMappingInfo.filter(isRecord).flatMap(merchantIn) }
}

const merchantIn = ({ merchantId, merchantName }: Record<string, unknown>): TossMerchant[] =>
  isMerchantId(merchantId)
    ? [
        {
          merchantId,
          merchantName: typeof merchantName === 'string' ? merchantName : `토스쇼핑 상점 ${merchantId}`,
        },
      ]
    : []
