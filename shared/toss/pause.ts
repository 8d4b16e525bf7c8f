/*
 * Automatic changes of products at Toss were stopped for a while. What the supplier told meanwhile is caught up once in
 * each store, and the store's other to-dos wait for that.
 */

/** True stops all automatic changes of stocks and prices at Toss. */
export const TOSS_STOCK_PAUSED: boolean = false

/** What has changed at the supplier since then may have been missed. */
export const TOSS_PAUSED_SINCE = Date.UTC(2026, 10, 18, 6)

export const TOSS_STOCK_PAUSED_RESULT = '토스쇼핑 상품 상태 자동 변경을 잠시 중단했습니다'
export const TOSS_CATALOG_PENDING_RESULT = '토스쇼핑 상품 목록을 준비하는 중입니다'
export const TOSS_CATCH_UP_PENDING_RESULT = '토스쇼핑 상품을 오너클랜 최신 상태로 맞추는 중입니다'

/** The ids of the to-dos that catch up begin so, followed by the store's. */
export const TOSS_CATCH_UP_TASK_PREFIX = 'toss-catchup:'
