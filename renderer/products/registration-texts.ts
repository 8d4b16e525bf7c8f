/*
 * Puts registration records, results and previews into the words that the seller reads, and takes
 * pasted text apart into codes. The functions keep no state and change nothing they are given, so
 * the card can call them on every redraw. While a run goes on its record becomes one line of
 * progress; afterwards record and result together tell how far the search texts have come. The
 * registration card uses the same split of the pasted text for the count it shows and for the
 * codes it sends, so the two agree.
 */
import type { MarketplaceType } from '../../shared/market/marketplace'
import { ST11_DAILY_LIMIT, TOSS_DAILY_LIMIT } from '../../shared/products/keeping/daily-limits'
import { autoFillMaxCount } from '../../shared/products/keeping/fill'
import type {
  RegisterPreview,
  RegistrationProgress,
  RegistrationResult,
} from '../../shared/products/registration-record'
import { figure } from '../ui/formats'

export const optionLabels = {
  none: '옵션 없음',
  single: '1단 옵션',
  multi: '2단 이상 옵션',
  flat: '조합을 1단으로 합침',
} as const

/**
 * `progressText` looks the stage up here, so each stage a record can have needs an entry.
 */
const stageLabels = {
  preparing: '준비',
  uploading: '업로드',
  replacing: '교체',
  enriching: '검색정보 반영',
} as const

/** How many products a store may get, as its marketplace or our own rests allow. */
export const registerLimitText = (market: MarketplaceType): string =>
  ({
    naver:
      '센터 등록 제한: 하루 제한은 없고, 판매자센터의 스토어 상품 수 한도(판매중·품절·판매대기 합계)에 남은 자리까지만 등록합니다.',
    toss: `센터 등록 제한: 하루 ${TOSS_DAILY_LIMIT}개까지 등록할 수 있습니다.`,
    st11: `센터 등록 제한: 하루 ${ST11_DAILY_LIMIT}개까지 등록할 수 있고, 총 상품 수는 ${figure(autoFillMaxCount('st11'))}개까지입니다.`,
  })[market]

/** Runs that nobody started name what they are. */
export const runPrefix = ({ automatic }: RegistrationProgress) => (automatic ? '자동 채우기 · ' : '')

export function progressText(record: RegistrationProgress): string {
  const { stage, waiting, prepared = 0, prepareTotal, requested, registered, failed, excluded } = record
  // A reason for waiting goes before everything else. While preparing, 3 of 10 reads "상품 정보 준비
  // 3/10개"; as long as the total is unknown, the plain name of the stage stands in.
  const now =
    waiting !== undefined
      ? `${waiting} · `
      : stage === 'preparing' && prepareTotal !== undefined
        ? `상품 정보 준비 ${prepared}/${prepareTotal}개 (상품당 약 10~30초) · `
        : `${stageLabels[stage]} 중… `
  const tally = `요청 ${requested}개 · 등록 ${registered}개 · 실패 ${failed}개 · 제외 ${excluded}개`
  const texts = stage === 'enriching' ? ` · 검색정보 ${record.enrichDone}/${record.enrichTotal}개` : ''
  return `${runPrefix(record)}${now}${tally}${texts}`
}

/** Whether the registered products have their search texts. Empty when nothing was registered. */
export function enrichmentStatus(
  { enrichRunning, enrichDone, enrichTotal, enrichLastError }: RegistrationProgress,
  { registered, enrichPending }: RegistrationResult,
): { text: string; tone: 'muted' | 'warning' } {
  if (registered.length === 0) return { text: '', tone: 'muted' }
  if (enrichRunning) return { text: `검색정보 반영 중 ${enrichDone}/${enrichTotal}개`, tone: 'muted' }
  // Counts as given up only when nothing runs or is pending any more, hence the checks around it.
  // With 10 in total, 8 done and none pending, 2 are reported as a warning.
  const givenUp = enrichTotal - enrichDone
  if (enrichPending === 0 && givenUp > 0) {
    const why = '5회 실패하여 자동 재시도를 중단했습니다. 센터에서 확인하세요.'
    return { text: `검색정보를 반영하지 못한 상품 ${givenUp}개 — ${why}`, tone: 'warning' }
  }
  if (enrichPending === 0) {
    const text = `검색정보 반영 완료 ${registered.length}개 (태그·속성·제주/도서산간)`
    return { text, tone: 'muted' }
  }
  // Reached only with products still pending. The last error is added if there is one.
  const reason = enrichLastError === undefined ? '' : ` (사유: ${enrichLastError})`
  const again = '다음에 등록하거나 앱을 다시 켤 때 자동으로 다시 시도합니다.'
  return { text: `검색정보를 반영하지 못한 상품 ${enrichPending}개 — ${again}${reason}`, tone: 'warning' }
}

export function previewFacts(
  { candidates, excluded, limit, room }: RegisterPreview,
  market: MarketplaceType,
): string[] {
  // Zero is a real answer and reads "0개". Only an undefined value is shown as not known.
  const known = (value?: number) => (value === undefined ? '확인하지 못함' : `${figure(value)}개`)
  return [
    `후보 ${candidates.length}개`,
    `제외 ${excluded.length}개`,
    // Only there the center tells how many products a store may have.
    ...(market === 'naver' ? [`센터 한도 ${known(limit)}`, `남은 자리 ${known(room)}`] : []),
  ]
}

/** The supplier's codes in a pasted text, each once, and what is no code. */
export function codesIn(text: string): { codes: string[]; others: string[] } {
  // Upper case comes before the set, so "w123abc, W123ABC xyz" gives the code W123ABC once and XYZ
  // as the other piece. `filter(Boolean)` drops the empty pieces around separators, so an empty
  // text yields two empty lists.
  const pieces = new Set(
    text
      .toUpperCase()
      .split(/[\s,]+/)
      .filter(Boolean),
  )
  // The whole piece has to match, a W and exactly six more characters: W123ABCD is one too long
  // and lands in `others`.
  const isCode = (piece: string) => /^W[0-9A-Z]{6}$/.test(piece)
  return { codes: [...pieces].filter(isCode), others: [...pieces].filter((piece) => !isCode(piece)) }
}
