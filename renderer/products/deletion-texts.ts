import { VISIT_DAYS } from '../../shared/products/keeping/deletion-choices'
import type { DeletionPlan, DeletionProgress } from '../../shared/products/keeping/deletion-record'
import { calendarDay, figure } from '../ui/formats'

type Counts = Pick<DeletionProgress, 'deleted' | 'failed' | 'uncertain' | 'skipped'>

/** While it runs, only what there is. */
export function runningTally({ deleted, failed, uncertain, skipped }: Counts): string {
  const parts = [
    failed > 0 ? `실패 ${failed}개` : '',
    uncertain > 0 ? `확인 필요 ${uncertain}개` : '',
    skipped > 0 ? `제외 ${skipped}개` : '',
  ]
  return [`삭제 ${deleted}개`, ...parts.filter(Boolean)].join(' · ')
}

export const finalTally = ({ deleted, failed, uncertain, skipped }: Counts): string =>
  `삭제 ${deleted}개 · 실패 ${failed}개 · 확인 필요 ${uncertain}개 · 제외 ${skipped}개`

export const planFacts = ({ candidates, protected: sold, popular, unverifiable }: DeletionPlan): string[] => [
  `후보 ${candidates.length}개`,
  `판매 이력으로 제외 ${sold}개`,
  ...(popular > 0 ? [`노출 상위로 제외 ${popular}개`] : []),
  ...(unverifiable > 0 ? [`이력 확인 불가로 제외 ${unverifiable}개`] : []),
]

/** What the plan rests on, and what it could not see. */
export function planNotes(plan: DeletionPlan): { text: string; tone: 'muted' | 'warning' }[] {
  const { historyFrom, soldProducts, scanned, total, popularProducts, partial } = plan
  // Where each product tells by itself whether it has sold, no list of sold ones was counted.
  const isCounted = soldProducts > 0 || plan.protected === 0
  const orders = isCounted
    ? `${calendarDay(historyFrom)} 이후 주문된 ${figure(soldProducts)}개 상품`
    : '주문 이력'
  const history = `판매 이력: ${orders} + 센터 누적판매`
  const visits = `노출 상위: 최근 ${VISIT_DAYS}일 방문수 상위 ${popularProducts}개 상품은 지킵니다(판매 이력 상품과 겹칠 수 있음).`
  const unseen = '상품이 많아 센터 목록 한도 밖의 가장 오래된 상품 일부는 보지 못했습니다.'
  return [
    { text: `${history} · 확인한 상품 ${figure(scanned)}/${figure(total)}개`, tone: 'muted' },
    ...(popularProducts > 0 ? [{ text: visits, tone: 'muted' as const }] : []),
    ...(partial ? [{ text: unseen, tone: 'warning' as const }] : []),
  ]
}
