import { expect, test } from 'vitest'
import { DAY } from '../../../shared/base/time'
import type { LocalNotice } from '../../../shared/notices/notice-record'
import { runOnRecords } from './unreadable-record'

test('the seller hears of an automation that does nothing for a damaged record, and of no passing failure', async () => {
  const notices: LocalNotice[] = []
  let now = 1
  const deps = { clock: { now: () => now }, notice: (batch: LocalNotice[]) => void notices.push(...batch) }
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

  // A popup is shown once only for each id, and the seller may have forgotten that of last month.
  now += DAY
  await runOnRecords({ ...automation, records: [fail], run: async () => {} }, deps)
  expect(new Set(notices.map(({ notificationId }) => notificationId)).size).toBe(2)
})
