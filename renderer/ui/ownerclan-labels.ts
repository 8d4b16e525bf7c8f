import type { OwnerclanLink, OwnerclanMatchState } from '../../shared/ownerclan/match-record'

export const ocLabels: Record<OwnerclanMatchState, string> = {
  ordered: '발주완료',
  review: '예상매칭',
  suspect: '중복의심',
  cancelled: '발주취소',
  'not-ordered': '미발주',
  unknown: '확인불가',
  error: '조회실패',
}

/** A normal placed purchase has no label. */
const ocStatuses: Record<string, string> = {
  paid: '',
  placed: '',
  preparing: '배송준비',
  shipped: '출고',
  cancelRequested: '취소요청',
  cancelled: '취소완료',
}

export const ocMethods: Record<NonNullable<OwnerclanLink['matchMethod']> | 'duplicate_suspect', string> = {
  sellerNote: '주문번호 메모 일치',
  note: '메모 일치',
  heuristic: '예상매칭',
  duplicate_suspect: '중복의심',
}

const labelOf = (status: string) => (Object.hasOwn(ocStatuses, status) ? ocStatuses[status] : status)

/** Is added to the state's label: 발주완료 · 출고. */
export function ocStatusSuffix(status = ''): string {
  const label = labelOf(status)
  return label ? ` · ${label}` : ''
}

/** Stands alone. */
export const ocStatusText = (status: string): string => (status === '' ? '—' : labelOf(status) || '발주됨')
