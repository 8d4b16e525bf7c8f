/** A product of the seeded stores. Supplier and seller centers share them, so that costs and margins are right. */
export interface Goods {
  /** The seller's product code: an OwnerClan item, one chosen for the seller (`QV_`), or another wholesaler's. */
  code: string
  /** Its number in the seller center. */
  productNo: string
  name: string
  /** The supplier's price for one. */
  cost: number
  price: number
  option?: { name: string; values: readonly string[] }
}

let lastProductNo = 8_400_100_000

const goods = (
  code: string,
  name: string,
  cost: number,
  price: number,
  option?: string,
  ...values: string[]
): Goods => ({
  code,
  productNo: String(++lastProductNo),
  name,
  cost,
  price,
  ...(option === undefined ? {} : { option: { name: option, values } }),
})

export const livingGoods = [
  goods('W0A1B2D', '스테인리스 보온 텀블러 500ml', 8_400, 14_900, '색상', '크림', '네이비', '올리브'),
  goods('W0A1B2E', '극세사 주방 행주 10장', 3_200, 6_900),
  goods('W0A1B2G', '논슬립 옷걸이 30개 세트', 7_100, 12_800, '색상', '화이트', '그레이'),
  goods('W0A1B2H', '대용량 리빙박스 60L', 10_800, 18_500, '수량', '1개', '2개 묶음'),
  goods('W3K7M01', '규조토 욕실 발매트 논슬립', 6_900, 13_500, '사이즈', '중형', '대형'),
  goods('W3K7M02', '압축 진공팩 이불용 6매', 5_600, 10_900),
  goods('QV_W3K7M05-1', '원터치 자동 우산 3단', 6_200, 12_900, '색상', '블랙', '베이지'),
  goods('QV_W3K7M09-2', '무타공 욕실 수납 선반', 9_300, 17_800),
  goods('DM-20417', '천연 소이캔들 3종 선물세트', 11_500, 21_900),
]

export const campingGoods = [
  goods('W0A1B2C', '접이식 캠핑 의자 경량 릴렉스 체어', 12_900, 23_900, '색상', '카키', '샌드', '블랙'),
  goods('W0A1B2F', '무선 LED 센서등 3개입', 9_700, 16_900),
  goods('W0A1B2K', '차량용 햇빛가리개 앞유리', 6_300, 11_900, '사이즈', '승용', 'SUV'),
  goods('W5T2C11', '캠핑 랜턴 충전식 감성 조명', 14_200, 26_500, '색상', '브론즈', '블랙'),
  goods('W5T2C12', '방수 피크닉 매트 대형 200x200', 8_800, 15_900, '무늬', '체크', '무지'),
  goods('W5T2C15', '휴대용 접이식 화로대', 17_600, 31_900),
  goods('QV_W5T2C18-1', '스텐 캠핑 식기 12종 세트', 15_400, 28_900),
  goods('DM-33120', '수제 원목 우드 테이블', 38_000, 64_000),
]

export const homeGoods = [
  goods('W0A1B2J', '실리콘 조리도구 6종', 14_500, 25_900, '색상', '민트', '그레이'),
  goods('W8H4R21', '암막 커튼 창문형 2장', 16_800, 29_900, '사이즈', '150x130', '150x230'),
  goods('W8H4R22', '사계절 차렵이불 퀸', 24_500, 42_900, '색상', '아이보리', '블루그레이'),
  goods('W8H4R25', '밀폐 유리 반찬통 8개 세트', 13_200, 22_900),
  goods('W8H4R27', '먼지 제거 돌돌이 리필 10개', 5_100, 9_800),
  goods('QV_W8H4R30-1', '접이식 빨래 건조대', 15_900, 27_900),
  goods('DM-51008', '핸드메이드 도자기 머그컵', 9_000, 18_000, '색상', '백자', '청자'),
]
