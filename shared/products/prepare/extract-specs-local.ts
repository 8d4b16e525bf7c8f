import { NUMBER, NUMBER_START } from './number-text'

/* The units that titles often use, the longest first, so that the longest that fits is taken. */

const KO_UNITS_RELIABLE = `종세트 색세트 개세트 개묶음 키로그람
  개입 매입 인용 인치 단계 컬러 티백 켤레 리터 미터 스틱 박스 파이 자루 피스 세트 키로 그람
  단 매 칸 캔 팩 롤 봉 병 정 알 립 쌍 겹 권 족`
/** Each is also the beginning of other words, as in 10포인트. */
const KO_UNITS_GUARDED = '개 종 색 구 호 장 입 인 부 절 포'
const EN_UNITS = 'colors color size mah pcs set pet ml cm mm kg ea oz gb in cd p g m l t w'
const RANGE_UNITS = '인용 ml cm mm kg m g l 인 호'

const anyOf = (units: string) =>
  `(?:${units
    .split(/\s+/)
    .toSorted((a, b) => b.length - a.length)
    .join('|')})`

/** Pipes measure 1/2인치, and 90/100호 are two sizes. */
const MEASURE = String.raw`(?:\d+/)*${NUMBER}`
const LETTER = 'A-WYZa-wyz'
/** The x of 1.5gx50T stands between two specs. */
const START = String.raw`(?<![${LETTER}.]|\d/)${NUMBER_START}`
const LENGTH = String.raw`(?:\s*(?:cm|mm|m)(?![${LETTER}]))?`

const squeezed = (text: string) => text.replaceAll(/\s+/g, '')

const kinds: { pattern: string; written: (found: string) => string }[] = [
  {
    pattern: String.raw`${NUMBER}${LENGTH}(?:\s*[x×]\s*${NUMBER}${LENGTH})+`,
    // Without a unit nobody knows what the numbers are.
    written: (found) => (/m/i.test(found) ? squeezed(found) : ''),
  },
  { pattern: String.raw`${NUMBER}\s*[-~]\s*${NUMBER}(?:\s*${anyOf(RANGE_UNITS)})?`, written: squeezed },
  { pattern: String.raw`\d+\+\d+`, written: (found) => found },
  { pattern: String.raw`\d+in\d+`, written: (found) => found.toLowerCase() },
  { pattern: '[AB][2-6](?![A-Za-z0-9])', written: (found) => found.toUpperCase() },
  { pattern: String.raw`${MEASURE}\s*${anyOf(KO_UNITS_RELIABLE)}`, written: squeezed },
  { pattern: String.raw`${MEASURE}\s*${anyOf(KO_UNITS_GUARDED)}(?![가-힣])`, written: squeezed },
  { pattern: String.raw`${MEASURE}\s*${anyOf(EN_UNITS)}(?![${LETTER}])`, written: squeezed },
]
const patterns = kinds.map(({ pattern, written }) => ({
  pattern: new RegExp(START + pattern, 'gi'),
  written,
}))

/** 3M is a brand, and that one piece is sold says nothing. */
const ignored = ['', '1개입', '3m']

/** Finds sizes, amounts and counts in a title. Each is a piece of it; what isn't certain is left out. */
export function extractSpecsLocal(title: string | undefined): string[] {
  if (!title || !/\d/.test(title)) return []
  const candidates = patterns
    .flatMap(({ pattern, written }) =>
      [...title.matchAll(pattern)].map(({ 0: found, index }) => ({
        start: index,
        end: index + found.length,
        text: written(found),
      })),
    )
    .filter(({ text }) => !ignored.includes(text.toLowerCase()))
    .toSorted((one, other) => one.start - other.start || other.end - one.end)
  const specs = new Map<string, string>()
  let covered = 0
  for (const { start, end, text } of candidates) {
    if (start < covered) continue
    covered = end
    const known = text.toLowerCase()
    if (!specs.has(known)) specs.set(known, text)
  }
  return [...specs.values()]
}
