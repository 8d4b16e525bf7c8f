import { expect, it } from 'vitest'
import type { CollectProgress, CollectStoreRow } from './collect-progress-record'
import {
  briefProgress,
  chipLabel,
  completionLine,
  currentLine,
  doneVisible,
  formatElapsed,
  formatRemaining,
  progressRatio,
  progressTitle,
  storeWaitLabel,
} from './collect-progress-texts'

const row = (title: string, state: CollectStoreRow['state'], count?: number): CollectStoreRow => ({
  storeId: title,
  title,
  market: 'naver',
  state,
  count,
})
const run = (phase: CollectProgress['phase'], ...stores: CollectStoreRow[]): CollectProgress => ({
  startedAt: 0,
  full: true,
  phase,
  stores,
})

it('says how far a run is', () => {
  const progress = run(
    'stores',
    row('가', 'done', 1200),
    row('나', 'collecting'),
    row('다', 'collecting'),
    row('라', 'queued'),
  )
  expect(progressTitle(progress, '주문')).toBe('주문 수집 중 1/4 스토어')
  expect(currentLine(progress)).toBe('나 - 스마트스토어 수집 중… 외 1곳')
  expect(progressRatio(progress)).toBe(0.25)
  expect(briefProgress(progress)).toBe('수집 중 1/4')
  expect(progress.stores.map((store) => chipLabel(store, '주문'))).toEqual([
    '✓ 가 1,200건',
    '나 주문 읽는 중',
    '다 주문 읽는 중',
    '라 대기',
  ])
  expect(storeWaitLabel(progress, '라')).toBe('수집 대기')
  expect(storeWaitLabel(progress, '마')).toBe('수집 중')
  expect(currentLine(run('stores', row('가', 'queued')))).toBe('다음 스토어 준비 중…')
})

it('says so when there is no store to read', () => {
  expect(progressTitle(run('stores'), '주문')).toBe('주문 수집 중')
  expect([progressRatio(run('stores')), progressRatio(run('done'))]).toEqual([0, 1])
  expect(briefProgress(run('stores'))).toBe('수집 중')
})

it('sums up a finished run for a few seconds', () => {
  const finished = { ...run('done', row('가', 'done', 1200), row('나', 'error')), finishedAt: 1000 }
  expect(completionLine(finished, '주문', () => '15:04')).toBe('완료 · 주문 1,200건 · 15:04 · 오류 1곳')
  expect([8999, 9000].map((now) => doneVisible(finished, now))).toEqual([true, false])
})

it.each([
  [60_000, '1분 미만 남음', '1분 0초 경과'],
  [61_000, '약 2분 남음', '1분 1초 경과'],
  [125_900, '약 3분 남음', '2분 5초 경과'],
  [-5000, '1분 미만 남음', '0초 경과'],
])('words %d ms', (milliseconds, remaining, elapsed) => {
  expect(formatRemaining(milliseconds)).toBe(remaining)
  expect(formatElapsed(milliseconds)).toBe(elapsed)
})
