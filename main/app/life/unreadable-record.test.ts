import { expect, test } from 'vitest'
import type { LocalNotice } from '../../../shared/notices/notice-record'
import { runOnRecords } from './unreadable-record'

test('the seller hears of an automation that stands still for a damaged record, and of no passing failure', async () => {
  const notices: LocalNotice[] = []
  const deps = { clock: { now: () => 1 }, notice: (batch: LocalNotice[]) => void notices.push(...batch) }
  const fail = () => {
    throw new Error('기록을 읽지 못했습니다.')
  }
  const run = async (record: () => void) =>
    runOnRecords(
      { operation: 'auto-order', name: '자동 발주', records: [() => {}, record], run: async () => fail() },
      deps,
    )
  await expect(run(() => {})).rejects.toThrow('기록을')
  expect(notices).toEqual([])
  await expect(run(fail)).rejects.toThrow('기록을')
  expect(notices).toMatchObject([
    { title: '자동 발주 중지 · 기록 파일 확인 필요', body: '기록을 읽지 못했습니다.' },
  ])
})
