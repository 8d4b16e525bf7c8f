import { expect, test } from 'vitest'
import type { LocalNotice } from '../../../shared/notices/notice-record'
import { runOnRecords } from './unreadable-record'

test('the seller hears of an automation that does nothing for a damaged record, and of no passing failure', async () => {
  const notices: LocalNotice[] = []
  const deps = { clock: { now: () => 1 }, notice: (batch: LocalNotice[]) => void notices.push(...batch) }
  const automation = { operation: 'auto-order', name: '자동 발주' }
  const fail = () => {
    throw new Error('기록을 읽지 못했습니다.')
  }
  const offline = runOnRecords({ ...automation, records: [() => {}], run: async () => fail() }, deps)
  await expect(offline).rejects.toThrow()
  expect(notices).toEqual([])
  await runOnRecords({ ...automation, records: [() => {}, fail], run: async () => {} }, deps)
  expect(notices).toMatchObject([
    { title: '자동 발주 중지 · 기록 파일 확인 필요', body: '기록을 읽지 못했습니다.' },
  ])
})
