import { addCertRequiredCategory } from '../../../shared/products/prepare/naver-category-policy'
import { addYearRoundCategory } from '../../../shared/products/prepare/seasonal-category-model'
import { addUnitCapacityCategory } from '../../../shared/products/prepare/unit-capacity-categories'
import { readStateBytes } from '../../base/state-file'
import { diag } from '../../diagnostics/diag'

const LINE = /^(\d{8})\s+(?:(100?|1)\s*(g|ml|개|매|m)|인증|연중)$/

/**
 * SmartStore adds categories, which our lists lack. A file tells of them, a line for each thing to know:
 *
 *     50006631 100 g   prices are shown for 100 g
 *     50000151 인증     products need a safety certificate
 *     50000216 연중     products sell all year
 */
export function readCategories(file: string) {
  const reading = readStateBytes(file, (bytes) => bytes.toString('utf8'))
  if (reading.state !== 'read') return
  const lines = reading.content.split(/\r?\n/).map((line) => line.trim())
  const unknown = lines.flatMap((line, index) => (line === '' || learn(line) ? [] : [index + 1]))
  if (unknown.length === 0) return
  diag.log({
    level: 'warn',
    area: 'smartstore',
    operation: 'product-register',
    code: 'CATEGORY_LINES_UNKNOWN',
    message: `카테고리 파일에서 읽지 못한 줄: ${unknown.slice(0, 20).join(', ')}`,
    cls: 'business',
  })
}

function learn(line: string): boolean {
  const [, id, displayCapacity, displayUnit] = LINE.exec(line) ?? []
  if (id === undefined) return false
  if (displayUnit !== undefined) {
    addUnitCapacityCategory(id, { displayCapacity: Number(displayCapacity), displayUnit })
  } else if (line.endsWith('인증')) addCertRequiredCategory(id)
  else addYearRoundCategory(id)
  return true
}
