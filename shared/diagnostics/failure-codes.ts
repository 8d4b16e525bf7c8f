import { FAILURE_CLASSES, type FailureClass } from '../base/failure-class'

/** Codes that always have the same cause. For all others the caller passes the class. */
const CODES: Readonly<Record<FailureClass, readonly string[]>> = {
  drift: ['VALUE_INVALID', 'AUTO_ORDER_NO_PAID_AT'],
  upstream: ['UPDATE_FAILED', 'UPDATE_CHECK_FAILED', 'KAKAO_FAILED'],
  network: ['NETWORK_FAILED'],
  auth: ['OC_ACCESS_DENIED'],
  business: [
    'CONFIRM_FAILED',
    'DISPATCH_FAILED',
    'CANCEL_FAILED',
    'DELETE_PARTIAL',
    'ADDRESS_CREATE_UNCONFIRMED',
    'OC_ITEM_LOOKUP_FAILED',
    'SEONE_CONVERT_REJECTED',
    'ADDRESS_APPLY_REJECTED',
    'NAVER_ADDRESS_NOT_SET',
    'STORE_SETTING_MISSING',
    'PREPARE_EXPIRED',
    'PREPARE_ABANDONED',
    'PREPARE_PENDING',
    'TASK_EXPIRED_PENDING',
  ],
  unknown: [
    'COOKIE_SAVE_FAILED',
    'LOGIN_ITEM_FAILED',
    'AUTO_ORDER_INIT_FAILED',
    'AUTO_CANCEL_INIT_FAILED',
    'LISTENER_FAILED',
    'CACHE_WRITE_FAILED',
    'REFRESH_FAILED',
    'FINISH_FAILED',
    'PREPARE_QUEUE_CORRUPT',
    'ENRICH_QUEUE_CORRUPT',
    'TOSS_LIST_DAMAGED',
    'ST11_BULK_FIX_QUEUE_CORRUPT',
    'REPORT_WARNING',
    'MCP_HANDLER_ERROR',
    'MCP_REQUEST_FAILED',
    'MCP_START_FAILED',
  ],
}

export const FAILURE_CODES: ReadonlyMap<string, FailureClass> = new Map(
  FAILURE_CLASSES.flatMap((cls) => CODES[cls].map((code) => [code, cls])),
)
