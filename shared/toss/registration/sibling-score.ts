/*
 * Which of several sibling categories a title speaks of, such as "반소매 티셔츠" or "긴소매 티셔츠". Sellers often use
 * other words than Toss.
 */

/** Words in the names of categories, and what titles say for them. */
const SYNONYMS: readonly (readonly [leaf: readonly string[], title: readonly string[]])[] = [
  [['반소매'], ['반팔', '숏슬리브', '하프슬리브']],
  [['긴소매'], ['긴팔', '롱슬리브']],
  [
    ['민소매', '나시'],
    ['민소매', '나시', '슬리브리스', '탱크탑', '캐미솔', '홀터', '스퀘어탑'],
  ],
  [['브이넥'], ['브이넥', 'v넥', 'vneck']],
  [['라운드넥'], ['라운드', '크루넥']],
  [['터틀넥'], ['터틀', '목폴라', '폴라티', '하이넥']],
  [['카라넥'], ['카라', '칼라', '폴로', '반집업', '하프집업']],
  [['후드'], ['후드', '후디']],
  [['미니스커트'], ['미니']],
  [
    ['롱', '발목'],
    ['롱스커트', '맥시', '발목'],
  ],
  [
    ['미디', '무릎'],
    ['미디', '무릎'],
  ],
  [['치마바지'], ['치마바지', '큐롯']],
  [['비정품'], ['재생', '호환', '리필토너', '리필잉크', '비정품']],
  [['무한리필'], ['무한리필', '무한잉크']],
  [['정품'], ['정품']],
  [['장우산'], ['장우산', '자동우산', '골프우산']],
  [
    ['단우산', '접이'],
    ['단우산', '접이', '3단', '이단', '양산겸'],
  ],
  [
    ['쪼리', '조리'],
    ['쪼리', '조리', '플립플랍', '슬리퍼샌들'],
  ],
  [['샌들'], ['샌들', '샌달']],
  [['하드'], ['하드케이스', '하드캐리어', 'abs', 'pc재질']],
  [['소프트'], ['소프트', '천캐리어', '패브릭캐리어']],
  [['세트'], ['세트', '2p', '3p', '상하의', '상하']],
]

const LONGEST_PIECE = 6

/** `title`: in small letters, without white space. */
export function scoreToken(token: string, title: string): number {
  const word = token.toLowerCase()
  const isSaid = SYNONYMS.some(
    ([leaf, said]) => leaf.some((one) => word.includes(one)) && said.some((one) => title.includes(one)),
  )
  return (title.includes(word) ? 4 : 0) + (isSaid ? 3 : 0) + pieceScore(word, title)
}

/** The longer a piece of the word that stands in the title, the more. */
function pieceScore(word: string, title: string): number {
  for (let length = Math.min(word.length, LONGEST_PIECE); length >= 2; length--) {
    for (let at = 0; at + length <= word.length; at++) {
      if (title.includes(word.slice(at, at + length))) return Math.min(length, 4) - 1
    }
  }
  return 0
}
