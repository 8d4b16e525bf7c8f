import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { migrateAppSettings } from '../../shared/account/app-settings'
import { HOUR } from '../../shared/base/time'
import type { Inquiry } from '../../shared/inquiries/inquiry-record'
import { fakeClock } from '../base/fake-clock'
import { InquiryNotifications } from './inquiry-notifications'

const question = {
  source: 'customer',
  storeId: 'a',
  storeTitle: '',
  category: '배송',
  waitingMs: 0,
  writer: '',
  productName: '',
  productNo: '',
  question: '언제 오나요?',
} as const

test('a question that could not be written down is told after the next collection', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'inquiry-notifications-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const clock = fakeClock()
  const file = join(folder, 'inquiry-notifications.json')
  const told: string[] = []
  const notifications = new InquiryNotifications({
    clock,
    file,
    settings: () => migrateAppSettings({ inquiryAppNotify: 'all' }),
    notice: (notices) => told.push(...notices.map(({ title }) => title)),
    kakao() {},
  })
  const collect = (...asked: number[]) => {
    const inquiries = asked.map((askedAt): Inquiry => ({ ...question, key: `${askedAt}`, askedAt }))
    const stores = [{ storeId: 'a', title: '', state: 'ok' as const, collectedAt: clock.now() }]
    notifications.collect({ stores, inquiries })
  }
  collect()
  const asked = clock.now() + HOUR
  await clock.advance(2 * HOUR)
  mkdirSync(`${file}.tmp`)
  expect(() => collect(asked)).toThrow()
  rmSync(`${file}.tmp`, { recursive: true })
  collect(asked)
  expect(told).toEqual(['신규 문의 1건'])
})
