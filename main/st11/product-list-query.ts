import { CodedError } from '../base/errors'
import { OFFICE } from './hosts'
import { st11BodyHint } from './session-response'

/**
 * What the office's own product search sends, in its order. It answers nothing when one of these is missing, even an
 * empty one.
 */
const SEARCH = {
  method: 'getSellProductListJSON',
  srchTyp: 'prdNew',
  start: '0',
  limit: '30',
  prdNo: '',
  prdNm: '',
  searchType: 'PRDNO',
  dateType: 'CREATE',
  category1: '',
  category2: '',
  category3: '',
  category4: '',
  chkSelStatCds: '',
  selMthdCd: '',
  createDt: '',
  createDtTo: '',
  stckQty: '',
  remainSelDt: '',
  premiumAplDt: '',
  dlvCstInstBasiCd: '',
  dlvCstPayTypCd: '',
  premiumPlusAplDt: '',
  dlvClf: '',
  dlvClfDtl: '',
  data: '',
  searchListingItemClsf: '',
  mobilePrdYn: '',
  shopNo: '',
  prdTypCd: '',
  omPrdYn: '',
  svcAreaCd: '',
  isPaging: 'Y',
  reglDlvYn: 'N',
  mnbdClfCd: '',
  stdPrdYn: '',
  sendClfCd: 'ALL',
  selStopRsnCd: '',
}

/**
 * The address of the product list. `start` must be a multiple of `limit`, and `limit` more than 1, or 11번가 returns
 * other rows than asked for.
 */
export const productListUrl = (
  search: Partial<Record<keyof typeof SEARCH, string | number>> = {},
): string => {
  const query = new URLSearchParams(
    Object.entries({ ...SEARCH, ...search }).map(([name, value]) => [name, `${value}`]),
  )
  return `${OFFICE}/product/SellProductAjaxAction.tmall?${query}`
}

/** Asks only whether the office answers with data at all. */
export const st11ProbeUrl = (): string => productListUrl({ limit: 1 })

/** Reads the JSON of the office's older requests, which may stand in parentheses. */
export function parseLegacyJson(text: string): unknown {
  const body = text.trim()
  const bare = body.startsWith('(') && body.endsWith(')') ? body.slice(1, -1) : body
  try {
    return JSON.parse(bare)
  } catch (error) {
    const hint = st11BodyHint(text)
    const clue = hint && ` · 본문: "${hint}"`
    const message = `11번가 응답을 읽지 못했습니다 (JSON 아님, ${text.length}자${clue})`
    throw new CodedError('ST11_NOT_JSON', message, { cls: 'unknown', cause: error })
  }
}
