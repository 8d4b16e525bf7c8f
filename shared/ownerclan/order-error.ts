import { isRecord } from '../base/checks'
import type { FailureClass } from '../base/failure-class'
import type { OwnerclanOptionAttribute } from './purchase-record'

/** Why something was not ordered, marked or linked. The page adds texts and offers to some of them. */
export type OwnerclanErrorCode =
  | 'OC_JOURNAL'
  | 'OC_MANUAL_ORDERED'
  | 'OC_INPUT'
  | 'OC_STORE'
  | 'OC_CREDENTIAL'
  | 'OC_ALREADY_PLACED'
  | 'OC_UNCERTAIN'
  | 'OC_REVIEW'
  | 'OC_DUPLICATE_SUSPECT'
  | 'OC_SIMULATION'
  | 'OC_BUSY'
  | 'OC_OPTION_MISMATCH'
  | 'OC_STOCK'
  | 'OC_INSUFFICIENT_BALANCE'
  | 'OC_LINK_INVALID'
  | 'SUPPLIER_RECORD'
  | 'SUPPLIER_INPUT'
  | 'SUPPLIER_CONFIG'
  | 'AUTO_ORDER_STOPPED'
  | 'AUTO_MARGIN_UNKNOWN'
  | 'AUTO_MARGIN_LOW'

/** The supplier has no option that fits what the buyer ordered. */
interface MissingOption {
  itemKey: string
  attributes: OwnerclanOptionAttribute[]
}

/** Its message is written for the seller. */
export class OwnerclanOrderError extends Error {
  override readonly name = 'OwnerclanOrderError'
  readonly publicCode = true
  readonly missingOption?: MissingOption
  /** What became of the report that something is sold out. Changes as the report goes on. */
  stockReportHint?: string
  /** `upstream`: the supplier could not tell, and may be able to later. */
  readonly cls?: FailureClass

  constructor(
    readonly code: OwnerclanErrorCode,
    message: string,
    options: {
      missingOption?: MissingOption
      stockReportHint?: string
      cls?: FailureClass
      cause?: unknown
    } = {},
  ) {
    super(message, 'cause' in options ? { cause: options.cause } : undefined)
    if (options.cls !== undefined) this.cls = options.cls
    if (options.missingOption !== undefined) this.missingOption = options.missingOption
    if (options.stockReportHint !== undefined) this.stockReportHint = options.stockReportHint
  }
}

export type OwnerclanErrorCategory =
  | 'option_mismatch'
  | 'stock'
  | 'insufficient_balance'
  | 'credential'
  | 'timeout'
  | 'gateway'
  | 'network'
  | 'unknown'

interface ClassifiedOrderError {
  category: OwnerclanErrorCategory
  /** For the seller. */
  message: string
}

const own = (text: string) => text

/** The first that matches counts. */
const CATEGORIES: readonly [OwnerclanErrorCategory, RegExp, (text: string) => string][] = [
  ['option_mismatch', /옵션|variant|매칭|mismatch|\boptions?\b/i, own],
  ['stock', /재고|품절|\bout of stock\b|\bsoldout\b|\bsold out\b/i, own],
  [
    'insufficient_balance',
    /적립금|충전금|잔액|보유 ?금액|\binsufficient\b|\bbalance\b|(?:충전|포인트)[^.。\r\n]{0,12}(?:부족|필요|모자|없)/i,
    (text) => `${text}\n오너클랜 충전금이 부족합니다. 오너클랜에서 충전 후 다시 시도하세요.`,
  ],
  [
    'credential',
    /비밀번호|인증 ?실패|로그인 ?실패|자격 ?증명|\b(?:401|unauthenticated|unauthorized|authentication failed|invalid credentials?|bad credentials|login failed)\b/i,
    () =>
      '오너클랜 아이디 또는 비밀번호가 올바르지 않습니다. 스토어 설정에서 계정 정보를 다시 입력해 주세요.',
  ],
  ['timeout', /\b(?:timeout|etimedout|aborterror)\b|타임아웃/i, () => '오너클랜 응답 시간이 초과되었습니다.'],
  [
    'gateway',
    /bad gateway|service unavailable|gateway timeout|\b50[234]\b/i,
    // Our own backend is asked for an order too, and says so itself.
    (text) => (text.startsWith('코벨라 ') ? text : '오너클랜 서버에 일시적인 오류가 발생했습니다.'),
  ],
  [
    'network',
    /\b(?:enotfound|econnrefused|econnreset|network)\b|fetch failed|socket/i,
    () => '오너클랜에 연결하지 못했습니다.',
  ],
  // The order was collected without its receiver. The next collection brings it.
  ['network', /배송지 정보를 다시 수집/, own],
]

/** Sorts any failure of an order: by its class if nobody has answered, otherwise by its text. */
export function classifyOrderError(error: unknown): ClassifiedOrderError {
  const classified = classifyText(textOf(error) || '알 수 없는 오너클랜 오류')
  const cls = isRecord(error) ? error.cls : undefined
  // A service that is down says anything: a login that got no answer has the text of a refused one.
  if ((cls !== 'network' && cls !== 'upstream') || PASSING.has(classified.category)) return classified
  return classifyText(cls === 'network' ? 'network' : 'bad gateway')
}

/** What passes by itself. */
const PASSING = new Set<OwnerclanErrorCategory>(['timeout', 'gateway', 'network'])

function classifyText(text: string): ClassifiedOrderError {
  const [category, , messageOf] = CATEGORIES.find(([, pattern]) => pattern.test(text)) ?? [
    'unknown' as const,
    undefined,
    own,
  ]
  return { category, message: messageOf(text) }
}

function textOf(error: unknown): string | undefined {
  if (error instanceof Error) return error.message
  return typeof error === 'string' ? error : undefined
}
