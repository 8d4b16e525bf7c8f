import type { AutoCancelMark, AutoCancelState, AutoOrderMark, AutoOrderState } from './marks'

const orderTexts: Readonly<Record<Exclude<AutoOrderState, 'margin_low' | 'manual'>, string>> = {
  placing: '결과 확인 필요',
  placed: '자동 발주됨',
  uncertain: '결과 확인 필요',
  duplicate_suspect: '중복 의심 · 확인 필요',
  option_mismatch: '옵션 불일치',
  stock: '품절',
  credential: '자동 발주 실패',
  retry: '자동 발주 실패',
  failed: '자동 발주 실패',
  insufficient_balance: '충전금 부족',
  confirm_failed: '자동 발주됨',
  expired: '자동 발주 기한 지남 · 직접 확인',
}

/** Returns the result of automatic ordering for a line, in a few words. */
export function autoOrderChip({
  state,
  profitRate,
}: Pick<AutoOrderMark, 'state' | 'profitRate'>): string | undefined {
  if (state === 'manual') return undefined
  return state === 'margin_low'
    ? `자동 발주 보류 · 마진 ${profitRate?.toFixed(1) ?? '—'}%`
    : orderTexts[state]
}

const cancelTexts: Readonly<Record<AutoCancelState, string>> = {
  pending: '오너클랜 취소요청 중',
  approving: '자동 취소 결과 확인 필요',
  uncertain: '자동 취소 결과 확인 필요',
  done: '자동 취소됨',
  shipped: '배송 중 취소요청 · 직접 처리',
  manual: '취소 · 직접 확인 필요',
  failed: '자동 취소 실패',
  withdrawn: '취소 철회 · 재발주 확인',
}

export const autoCancelChip = ({ state }: Pick<AutoCancelMark, 'state'>): string => cancelTexts[state]
