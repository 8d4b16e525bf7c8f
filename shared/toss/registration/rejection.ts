/** What a correction would have to change. `permanent` and `unknown`: none helps. */
type TossRejectionKind = 'permanent' | 'option' | 'category' | 'thumbnail' | 'detail' | 'unknown'

/** The first one that fits decides. The law wins over everything else in the same rejection. */
const kinds: readonly [TossRejectionKind, RegExp][] = [
  ['permanent', /금지|불법|상표|저작권|청소년|판매\s*(제한|불가)/],
  ['option', /구매옵션/],
  ['category', /카테고리/],
  // Text on a picture may cover a ninth of it.
  ['thumbnail', /여백|비율|테두리|워터마크|로고|텍스트.*1\s*\/\s*9/],
  ['detail', /가로\s*(크기\s*)?600|다운로드/],
]

/** Says what is wrong with a product that Toss has refused. Each product is corrected once. */
export function classifyTossRejection(reasons: readonly string[], corrections = 0): TossRejectionKind {
  if (corrections >= 1) return 'permanent'
  const text = reasons.join('\n')
  return kinds.find(([, pattern]) => pattern.test(text))?.[0] ?? 'unknown'
}
