import { groupBy } from '../../base/lists'
import { recordOf } from '../../base/checks'
import { textOf } from '../../orders/reading/values'
import type { St11BulkHeader } from './bulk-columns'
import type { St11BulkCells } from './bulk-row'
import { imageParts } from './image-address'

/* What the office answers to a file of new products, and what the log is told about it. */

export interface St11BulkReplyRow {
  /** The seller code of the product. */
  code: string
  /** Missing when the product was refused. */
  prdNo?: string
  error?: string
}

type St11BulkReply =
  | { kind: 'rows'; rows: St11BulkReplyRow[] }
  /** The file was refused as a whole. */
  | { kind: 'error'; message: string }

/** Returns undefined when it is no answer to a file. */
export function parseSt11BulkResponse(data: unknown): St11BulkReply | undefined {
  const { error, resultList } = recordOf(data)
  if (typeof error === 'string' && error !== '') return { kind: 'error', message: error }
  if (!Array.isArray(resultList)) return undefined
  return {
    kind: 'rows',
    rows: resultList.map((row) => {
      const fields = recordOf(row)
      const text = (name: string) => textOf(fields[name]).trim()
      const [prdNo, rowError] = [text('prdNo'), text('FIELD에러메시지')]
      return {
        code: text('FIELD판매자상품코드'),
        ...(prdNo && { prdNo }),
        ...(rowError && { error: rowError }),
      }
    }),
  }
}

/** The office has failed on its own, and may have registered the products. A file that it can't read is another matter. */
export const isSt11BulkServerProcessingError = (message: string): boolean =>
  !/엑셀\s*파일을\s*읽는/.test(message) && /처리\s*(?:중|도중)\s*(?:에\s*)?오류가\s*발생/.test(message)

/** The office takes no more products of the seller today. */
export const isSt11DailyLimitRejection = (message: string): boolean =>
  /1\s*일\s*[\d,]+\s*개\s*까지/.test(message) ||
  /(?:일일|하루)\s*(?:상품\s*)?등록\s*(?:한도|제한|가능\s*수)/.test(message)

const CLUES: readonly St11BulkHeader[] = [
  '카테고리코드',
  '판매가',
  '기본즉시할인',
  '재고수량',
  '원산지',
  '발송예정일 설정',
  '배송비 설정',
  '배송비',
  '도서산간배송비',
  '반품배송비',
  '교환배송비',
]

/** The values of a row that explain a refusal. None of them is a name, a text or an address. */
export function describeSt11RowClue(cells: St11BulkCells | undefined): string {
  if (cells === undefined) return '제출 값 없음'
  const more = [cells['추가이미지 1'], cells['추가이미지 2'], cells['추가이미지 3']]
  return [
    ...CLUES.map((header) => `${header}=${cells[header] ?? ''}`),
    `상품명길이=${String(cells.상품명 ?? '').length}`,
    `대표이미지=${imageClue(String(cells['대표 이미지'] ?? ''))}`,
    `추가이미지=${more.filter((image) => String(image ?? '').trim() !== '').length}개`,
  ].join(', ')
}

function imageClue(image: string): string {
  if (image.trim() === '') return '없음'
  const parts = imageParts(image)
  if (parts === undefined) return '잘못된주소'
  const [, extension] = /\.([a-z0-9]{2,5})$/i.exec(parts.path) ?? []
  return `${parts.site} ${extension === undefined ? '확장자없음' : `.${extension.toLowerCase()}`}`
}

const MOST_NAMED = 3

interface Rejection {
  code: string
  error: string
}

/** One line for the log about all rows that were refused. */
export function summarizeSt11RowRejections(
  rejected: readonly Rejection[],
  total: number,
  cellsByCode: ReadonlyMap<string, St11BulkCells>,
): string | undefined {
  const [first] = rejected
  if (first === undefined) return undefined
  const reasons = [...groupBy(rejected, ({ error }) => error)]
    .toSorted(([, a], [, b]) => b.length - a.length)
    .map(([error, rows]) => {
      const codes = rows.slice(0, MOST_NAMED).map(({ code }) => code)
      const more = rows.length > MOST_NAMED ? '…' : ''
      return `"${error}" ${rows.length}건(${codes.join(',')}${more})`
    })
  const clue = describeSt11RowClue(cellsByCode.get(first.code))
  return (
    `11번가가 엑셀 ${total}개 중 ${rejected.length}개 행을 거절했습니다: ` +
    `${reasons.join(' / ')} — 첫 거절 행 제출 값: ${clue}`
  )
}
