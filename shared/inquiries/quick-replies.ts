/** The reply templates that a new seller finds. Names in braces are replaced when a template is used. */
export const DEFAULT_INQUIRY_REPLIES: readonly string[] = [
  '안녕하세요, 고객님. 문의 주셔서 감사합니다.',
  '안녕하세요, 고객님. {상품명} 배송 안내드립니다. 택배사: {택배사}, 송장번호: {송장번호}',
]
