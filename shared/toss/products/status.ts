import type { ProductStatus } from '../../products/center/product-status'
import type { TossListedProduct } from './product'

const IN_REVIEW = ['LLM_INSPECTION_READY', 'LLM_INSPECTION_IN_PROGRESS', 'IN_PROGRESS', 'READY']

/** Toss inspects the product, and refuses all changes of its stock and its prices. */
export const tossInspecting = (inspectionStatus: string): boolean => IN_REVIEW.includes(inspectionStatus)

/** The same in the words of any time. Deletion and corrections keep away from these products. */
export const isInReview = (inspectionStatus: string): boolean =>
  /IN_PROGRESS|INSPECTING|READY/.test(inspectionStatus)

const labels = new Map<string, ProductStatus>([
  ['판매중', 'SALE'],
  ['품절', 'OUTOFSTOCK'],
  ['검수중', 'WAIT'],
  ['확인필요', 'WAIT'],
  ['대기중', 'WAIT'],
  ['판매종료', 'CLOSE'],
  ['판매금지', 'PROHIBITION'],
])

/** The status of a listed product in the words that all marketplaces share. */
export function tossProductStatus({
  productIsHide,
  summaryStatus,
  productInspectionStatus,
}: Pick<TossListedProduct, 'productIsHide' | 'summaryStatus' | 'productInspectionStatus'>):
  | ProductStatus
  | 'UNKNOWN' {
  if (productIsHide) return 'WAIT'
  const known = labels.get(summaryStatus.label.replaceAll(/\s/g, ''))
  return known ?? (tossInspecting(productInspectionStatus) ? 'WAIT' : 'UNKNOWN')
}
