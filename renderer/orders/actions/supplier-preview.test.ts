import { expect, test } from 'vitest'
import { previewFailure } from './supplier-preview'

test.each([
  [
    'OC_OPTION_MISMATCH',
    '옵션을 찾지 못했습니다. OC 후보: 색상: 빨강 / 사이즈: L | 색상: 파랑 / 사이즈: M',
    '오너클랜에 이 옵션이 없습니다 (오너클랜 옵션: 빨강 / L · 파랑 / M)',
  ],
  ['OC_INPUT', '옵션 매칭 실패', '오너클랜에 이 옵션이 없습니다'],
  ['OC_STOCK', '살 수 없습니다.', '오너클랜 품절'],
  ['OC_SIMULATION', '품절된 상품입니다: W1A2B3C', '오너클랜 품절'],
  ['OC_CREDENTIAL', '로그인할 수 없습니다.', '로그인할 수 없습니다.'],
])('%s "%s"', (code, message, wanted) => {
  expect(previewFailure({ code, message })).toBe(wanted)
})
