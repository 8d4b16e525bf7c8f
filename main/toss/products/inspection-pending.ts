import { InspectionPendingError } from '../../market/products/product-edits'

/** Toss inspects the product and takes no changes of it. The to-do waits until that has ended. */
export class TossInspectionPendingError extends InspectionPendingError {
  constructor() {
    super('TOSS_INSPECTION_PENDING', '토스쇼핑 상품 검수 중입니다. 검수 완료 후 다시 동기화합니다', {
      cls: 'business',
    })
  }
}
