import { NUMBER_START, withoutThousandsCommas } from './number-text'

type Family = 'weight' | 'volume' | 'length' | 'count' | 'sheet'

const families = new Map<string, Family>([
  ['g', 'weight'],
  ['ml', 'volume'],
  ['m', 'length'],
  ['개', 'count'],
  ['매', 'sheet'],
])

const each = (units: string): [string, number][] => units.split(' ').map((unit) => [unit, 1])

/** How much of the display unit one of each unit is. */
const factors: Record<Family, ReadonlyMap<string, number>> = {
  weight: new Map([
    ['g', 1],
    ['kg', 1000],
    ['mg', 0.001],
    ['그램', 1],
    ['킬로그램', 1000],
  ]),
  volume: new Map([
    ['ml', 1],
    ['cc', 1],
    ['l', 1000],
    ['리터', 1000],
  ]),
  length: new Map([
    ['m', 1],
    ['cm', 0.01],
    ['mm', 0.001],
    ['미터', 1],
  ]),
  count: new Map(each('개 p ea 입 구 정 알 t 포 캡슐 매 수 개입')),
  sheet: new Map(each('매 장 매입')),
}

/** What is counted when several are sold together. Not 개입, which says what is in one package. */
const BUNDLE_UNITS = new Set(
  '팩 개 입 롤 봉 캔 병 박스 세트 묶음 포 구 장 매 pet 펫 티백 스틱 p ea 컵 t'.split(' '),
)
/** They count what is sold, while a weight or volume beside them is that of a single one. */
const PIECE_UNITS = new Set(['정', '캡슐', '알'])

/**
 * They count packages as well, such as 봉지 and 개세트, but not always. For 120g 5봉지 the local rules would name the content
 * of a single one.
 */
const OTHER_COUNTS =
  /^(?:팩|개|롤|봉|캔|병|박스|상자|세트|묶음|포|장|매|티백|스틱|컵|통|곽|갑|권|줄|켤레|튜브|(?:pc|pcs|pack|box|set|can|btl|roll)$)/

const tokenPattern = new RegExp(
  String.raw`(?<![A-Za-z]|\d\.)${NUMBER_START}(\d+(?:\.\d+)?)\s*([A-Za-z]+|[가-힣]+)`,
  'g',
)

interface LocalUnitCapacity {
  /** The total capacity in the display unit; 0 when the title names none. */
  tcv: number
  /** False when the title can be read in several ways. */
  confident: boolean
}

/** Reads from a title how much one sale contains, in the unit in which the category shows prices. */
export function extractUnitCapacityLocal(title: string, displayUnit: string): LocalUnitCapacity {
  const family = families.get(displayUnit)
  if (family === undefined) return { tcv: 0, confident: false }
  const written = withoutThousandsCommas(title)
  const tokens = tokensIn(written)
  const capacities = tokens.flatMap((token) => {
    const factor = factors[family].get(token.unit)
    return factor === undefined ? [] : [{ token, value: token.number * factor }]
  })
  const [capacity] = capacities
  if (capacity === undefined) return { tcv: 0, confident: false }
  const counts = tokens
    .filter((token) => token !== capacity.token && BUNDLE_UNITS.has(token.unit))
    .map(({ number }) => number)
  const bundles = [...counts, ...multipliersIn(written)]
  const count = bundles.length > 0 ? Math.max(...bundles) : 1
  const ambiguous =
    hasPlusBundle(written) ||
    hasIpAmbiguity(written) ||
    hasChoice(written) ||
    tokens.some(({ unit }) => isOtherCount(unit, family)) ||
    new Set(capacities.map(({ value }) => value)).size > 1 ||
    (family === 'length' && capacities.length > 1) ||
    (['weight', 'volume'].includes(family) && tokens.some(({ unit }) => PIECE_UNITS.has(unit)))
  return { tcv: Math.round(capacity.value * count), confident: !ambiguous }
}

/** Numbers with the word that follows each. In 250gX4팩 there are two. */
function tokensIn(title: string): { number: number; unit: string }[] {
  const apart = title.replaceAll(/(?<=\d[A-Za-z가-힣]*)\s*[xX×]\s*(?=\d)/g, ' ')
  return [...apart.matchAll(tokenPattern)].map(([, number, unit = '']) => ({
    number: Number(number),
    unit: unit.toLowerCase(),
  }))
}

/** The 24 of 50gx24. In 20cmX30cm and 40x60 nothing is multiplied. */
const multipliersIn = (title: string): number[] =>
  [...title.matchAll(/(?<=\d[A-Za-z가-힣)\]]+\s*)[xX×]\s*(\d+)(?![\d.]*[A-Za-z가-힣])/g)].map(([, number]) =>
    Number(number),
  )

const hasPlusBundle = (title: string) => /[\dA-Za-z가-힣)\]]\s*\+\s*\d/.test(title)

const isOtherCount = (unit: string, family: Family) =>
  OTHER_COUNTS.test(unit) && !BUNDLE_UNITS.has(unit) && !factors[family].has(unit)

/** 100~200g and 500/1000g name several sizes, and the 24 of 50g*24 is a number of pieces. */
const hasChoice = (title: string) => /\d[A-Za-z가-힣]*\s*[-~/*]\s*\d/.test(title)

/** 6개입 may be the content of one package or the number of packages. 3입구 is neither. */
const hasIpAmbiguity = (title: string) => /\d\s*(?:개입|입(?![구체]))/.test(title)
