import { expect, test, vi } from 'vitest'
import { HOUR, MINUTE, SECOND } from '../../../shared/base/time'
import { CodedError } from '../../base/errors'
import { fakeClock } from '../../base/fake-clock'
import { MarketLaneTimeoutError } from '../traffic/lane'
import {
  downloadSignedFile,
  excelPollDelay,
  excelTruncated,
  SpreadsheetReads,
  untilExported,
  withKnownCodes,
} from './spreadsheet'

test.each([
  [7759, 7680, true],
  [7759, 7681, false],
  [100, 94, true],
  [100, 95, false],
  [0, 0, false],
])('of %i products a file of %i rows is cut off: %s', (expected, rows, truncated) => {
  expect(excelTruncated(rows, expected)).toBe(truncated)
})

test('a file that is not ready in time is given up', async () => {
  expect([1, 6, 20].map(excelPollDelay)).toEqual([5 * SECOND, 30 * SECOND, 30 * SECOND])
  const sleep = vi.fn(async () => {})
  const ready = vi.fn(async () => (sleep.mock.calls.length < 3 ? undefined : 'file'))
  await expect(untilExported({ sleep }, ready, 'too long')).resolves.toBe('file')
  await expect(untilExported({ sleep }, async () => undefined, 'too long')).rejects.toMatchObject({
    message: 'too long',
    cls: 'upstream',
  })
})

test('a store whose file has failed is left alone for six hours, but not when it could not be asked', async () => {
  const clock = fakeClock()
  const reads = new SpreadsheetReads({ clock, market: 'naver', expected: '' })
  const lost = new CodedError('LOGGED_OUT', '', { cls: 'auth' })
  const paused = new CodedError('MARKET_COOLDOWN', '', { cls: 'upstream' })
  const late = new MarketLaneTimeoutError('smartstore', '', undefined, 10 * MINUTE)
  const away = new CodedError('OTHER_STORE_CHOSEN', '')
  for (const error of [lost, paused, late, away]) {
    await expect(reads.tryExcel('a', () => Promise.reject(error))).rejects.toBe(error)
  }
  await expect(reads.tryExcel('a', () => Promise.reject(new Error('broken')))).resolves.toBeUndefined()
  await clock.advance(6 * HOUR - MINUTE)
  const read = vi.fn(async () => ['row'])
  await expect(reads.tryExcel('a', read)).resolves.toBeUndefined()
  await expect(reads.tryExcel('b', read)).resolves.toEqual(['row'])
  await clock.advance(MINUTE)
  await expect(reads.tryExcel('a', read)).resolves.toEqual(['row'])
})

test('a file in which most known products have lost our codes has changed', () => {
  const products = (...codes: string[]) =>
    codes.map((code, index) => ({ id: String(index), channelNos: [String(index)], code }))
  const known = new Map([0, 1, 2, 3].map((id) => [String(id), 'QV_WAAAAAA']))
  const good = products('QV_WAAAAAA', 'QV_WBBBBBB', 'QV_WCCCCCC', 'own', 'unknown')
  expect(withKnownCodes(good, known)).toBe(good)
  expect(() => withKnownCodes(products('WAAAAAA', '', 'QV_WCCCCCC', 'x'), known)).toThrow('4개 중 3개')
})

const file = new Uint8Array([1])
const hosts = ['files.example']

test('a file is fetched from its own hosts only, also after a redirect', async () => {
  const download = vi.fn(async (url: string) => {
    const found = { status: 200, headers: {}, bytes: file }
    const moved = { status: 302, headers: { location: 'https://evil.example/x' }, bytes: file }
    return url.endsWith('/moved') ? moved : found
  })
  const get = (url: string) => downloadSignedFile({ download }, url, '상품 엑셀', hosts)
  await expect(get('https://a.files.example/1')).resolves.toBe(file)
  expect(download).toHaveBeenCalledTimes(1)
  await expect(get('https://files.example/moved')).rejects.toThrow('예상과 다릅니다(evil.example)')
  expect(download).toHaveBeenCalledTimes(2)
  for (const url of ['http://files.example/', 'https://notfiles.example/', 'files']) {
    await expect(get(url)).rejects.toMatchObject({ cls: 'drift' })
  }
  expect(download).toHaveBeenCalledTimes(2)
})

test.each([
  [403, 'drift'],
  [503, 'upstream'],
])('status %i', async (status, cls) => {
  const download = async () => ({ status, headers: {}, bytes: file })
  await expect(downloadSignedFile({ download }, 'https://files.example/', '상품 엑셀')).rejects.toMatchObject(
    {
      message: `상품 엑셀 파일을 받지 못했습니다(HTTP ${status}, files.example)`,
      cls,
    },
  )
})
