import { YEAR_ROUND_CATEGORY_IDS } from './data/year-round'

const yearRound = new Set(YEAR_ROUND_CATEGORY_IDS.trim().split(/\s+/))

/** SmartStore categories whose products sell all year, unless a word of `SEASONAL_KEYWORD_RE` says otherwise. */
export const CONFIDENT_YEAR_ROUND_CATEGORIES: ReadonlySet<string> = yearRound

export const addYearRoundCategory = (categoryId: string) => void yearRound.add(categoryId)

export const SEASONAL_KEYWORD_RE = new RegExp(
  `크리스마스 산타 수영 워터파크 비치 래시가드 여름 겨울 봄 가을 장마 할로윈 발렌타인 빼빼로 추석 설날 명절 시즌 패딩
  선풍기 난방 온풍 히터 선크림 자외선 모기 핫팩 제습 가습 전기장판 온수매트 부채 쿨링 쿨매트 우산 우비 장화 목도리 내복
  방한 보온`.replaceAll(/\s+/g, '|'),
)
