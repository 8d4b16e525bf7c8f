/** Something that the supplier has and no store sells yet. */
export interface NewGoods {
  code: string
  name: string
  cost: number
  /** At SmartStore. */
  category: { id: string; path: string }
  keywords: readonly string[]
  colours: readonly string[]
}

const kinds: readonly [thing: string, categoryId: string, path: string, keywords: string[]][] = [
  ['캠핑 컵 300ml', '50002664', '스포츠/레저>캠핑>취사용품>캠핑컵', ['캠핑컵', '등산컵', '캠핑용품']],
  [
    '수납 바구니 3개',
    '50019399',
    '생활/건강>수납/정리용품>바구니>플라스틱바구니',
    ['수납함', '정리함', '바구니'],
  ],
  ['욕실 코너 선반 2단', '50008648', '생활/건강>욕실용품>욕실장/선반>욕실선반', ['욕실선반', '샤워선반']],
  ['주방 집게 2종', '50004781', '생활/건강>주방용품>조리기구>집게', ['주방집게', '요리집게']],
  ['탁상 조명', '50003330', '가구/인테리어>인테리어소품>스탠드>단스탠드', ['무드등', '스탠드조명']],
  ['독서대', '50019719', '생활/건강>문구/사무용품>독서용품>독서대', ['독서대', '책받침대']],
  [
    '고양이 장난감 5종',
    '50006720',
    '생활/건강>반려동물>고양이 장난감>토이/쿠션/공',
    ['고양이장난감', '캣토이'],
  ],
  [
    '여행용 파우치 6종 세트',
    '50000658',
    '패션잡화>여행용가방/소품>여행소품케이스',
    ['여행파우치', '속옷파우치'],
  ],
]
const makes =
  `원목 스텐 실리콘 접이식 미니 대형 휴대용 투명 무타공 북유럽 빈티지 심플 논슬립 방수 경량 고급 적층식 회전식 벽걸이
  자석 충전식 메쉬 린넨 대나무 세라믹 아크릴 철제 라탄 체크 파스텔 감성 캐릭터 무광 사각 원형 슬림 와이드 이중 일체형 분리형`.split(
    /\s+/,
  )

const goods = (prefix: string, wanted: readonly string[]): NewGoods[] =>
  wanted.flatMap((make, row) =>
    kinds.map(([thing, id, path, keywords], column) => ({
      code: `${prefix}${String(row * kinds.length + column + 1).padStart(5, '0')}`,
      name: `${make} ${thing}`,
      cost: 3000 + ((row * 7 + column * 13) % 40) * 500,
      category: { id, path },
      keywords,
      colours: column % 3 === 0 ? ['화이트', '그레이', '베이지'] : [],
    })),
  )

/** 320 products that the backend's pool holds, ready to be sold: `WN00001` to `WN00320`. */
export const pooledGoods = goods('WN', makes)

/** 16 that the first store sells already: `WR00001` to `WR00016`. */
export const registeredGoods = goods('WR', ['베스트', '리뉴얼'])

/** 16 that only the supplier knows: `WQ00001` to `WQ00016`. */
export const unknownGoods = goods('WQ', ['한정판', '신상'])
