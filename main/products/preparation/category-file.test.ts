import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { NAVER_CERT_REQUIRED_CATEGORY_IDS } from '../../../shared/products/prepare/naver-category-policy'
import { CONFIDENT_YEAR_ROUND_CATEGORIES } from '../../../shared/products/prepare/seasonal-category-model'
import { getUnitCapacityInfo } from '../../../shared/products/prepare/unit-capacity-categories'
import { configureDiagnostics } from '../../diagnostics/diag'
import { recordedLog } from '../../diagnostics/recorded-log'
import { readCategories } from './category-file'

test('a file adds categories, and lines that say nothing known are named', () => {
  const log = recordedLog()
  const folder = mkdtempSync(join(tmpdir(), 'categories-'))
  const file = join(folder, 'categories.txt')
  readCategories(file)
  writeFileSync(file, '11111111 10 ml\r\n\n22222222 인증\n33333333 연중\n4 인증\n55555555 5 g\n')
  readCategories(file)
  expect(getUnitCapacityInfo('11111111')).toEqual({ displayCapacity: 10, displayUnit: 'ml' })
  expect(NAVER_CERT_REQUIRED_CATEGORY_IDS.has('22222222')).toBe(true)
  expect(CONFIDENT_YEAR_ROUND_CATEGORIES.has('33333333')).toBe(true)
  expect(log.map(({ message }) => message)).toEqual(['카테고리 파일에서 읽지 못한 줄: 5, 6'])
  configureDiagnostics()
  rmSync(folder, { recursive: true })
})
