import { expect, test } from 'vitest'
import {
  describeSt11RowClue,
  isSt11BulkServerProcessingError,
  isSt11DailyLimitRejection,
  parseSt11BulkResponse,
  summarizeSt11RowRejections,
} from './bulk-reply'

test('an error comes before rows, and a row may say nothing', () => {
  expect(parseSt11BulkResponse({ error: '안 됨', resultList: [] })).toEqual({
    kind: 'error',
    message: '안 됨',
  })
  const row = { FIELD판매자상품코드: ' QV_1 ', prdNo: 42, FIELD에러메시지: ' ' }
  expect(parseSt11BulkResponse({ error: '', resultList: [row, { prdNo: '  ' }, null] })).toEqual({
    kind: 'rows',
    rows: [{ code: 'QV_1', prdNo: '42' }, { code: '' }, { code: '' }],
  })
  for (const other of [{ error: '' }, [], '<html>', undefined]) {
    expect(parseSt11BulkResponse(other)).toBeUndefined()
  }
})

test.each([
  ['파일 업로드 처리 중 오류가 발생하였습니다. 내용을 확인 후 다시 시도해 주세요.', true, false],
  ['엑셀파일을 읽는 도중 문제가 발생하였습니다', false, false],
  ['엑셀 파일을 읽는 처리 중에 오류가 발생하였습니다', false, false],
  ['상품 등록은 1일 500개 까지만 가능합니다.', false, true],
  ['하루 상품 등록 한도를 넘었습니다', false, true],
])('%s', (message, isPassing, isLimit) => {
  expect([isSt11BulkServerProcessingError(message), isSt11DailyLimitRejection(message)]).toEqual([
    isPassing,
    isLimit,
  ])
})

test('refused rows make one line for the log, without names and addresses', () => {
  const cells = {
    상품명: '비밀 컵',
    판매가: 100,
    '대표 이미지': 'https://img.example/secret/1.PNG?key=1',
    '추가이미지 1': 'x',
  }
  const rejected = [
    ...['6', '7'].map((code) => ({ code, error: '나' })),
    ...['1', '2', '3', '4', '5'].map((code) => ({ code, error: '가' })),
  ]
  const line = summarizeSt11RowRejections(rejected, 20, new Map([['6', cells]]))
  expect(line).toBe(
    '11번가가 엑셀 20개 중 7개 행을 거절했습니다: "가" 5건(1,2,3…) / "나" 2건(6,7) — 첫 거절 행 제출 값: ' +
      '카테고리코드=, 판매가=100, 기본즉시할인=, 재고수량=, 원산지=, 발송예정일 설정=, 배송비 설정=, 배송비=, ' +
      '도서산간배송비=, 반품배송비=, 교환배송비=, 상품명길이=4, 대표이미지=https://img.example .png, 추가이미지=1개',
  )
  expect(summarizeSt11RowRejections([], 20, new Map())).toBeUndefined()
  expect(describeSt11RowClue(undefined)).toBe('제출 값 없음')
  expect(describeSt11RowClue({ '대표 이미지': 'img' })).toContain('대표이미지=잘못된주소, 추가이미지=0개')
})
