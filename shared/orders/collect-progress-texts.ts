import { MINUTE, SECOND } from '../base/time'
import { marketplaces } from '../market/marketplace'
import type { CollectProgress, CollectStoreRow } from './collect-progress-record'

/** How long the summary of a finished run stays on screen. */
export const DONE_VISIBLE_MS = 8 * SECOND

/** What is collected, as the texts name it. */
type Kind = '주문' | '문의'

interface ProgressTotals extends Record<CollectStoreRow['state'], number> {
  total: number
  finished: number
  /** The number of orders or inquiries that were read. */
  count: number
}

const grouped = (count: number) => count.toLocaleString('ko-KR')

function progressTotals({ stores }: CollectProgress): ProgressTotals {
  const totals = { done: 0, error: 0, skipped: 0, collecting: 0, queued: 0, count: 0 }
  for (const { state, count = 0 } of stores) {
    totals[state] += 1
    totals.count += count
  }
  return { ...totals, total: stores.length, finished: totals.done + totals.error + totals.skipped }
}

export function progressRatio(progress: CollectProgress): number {
  const { finished, total } = progressTotals(progress)
  if (total === 0) return progress.phase === 'done' ? 1 : 0
  return finished / total
}

export function progressTitle(progress: CollectProgress, kind: Kind): string {
  const { finished, total } = progressTotals(progress)
  return total === 0 ? `${kind} 수집 중` : `${kind} 수집 중 ${finished}/${total} 스토어`
}

/** Returns the line that says which store is being read now. */
export function currentLine({ phase, stores }: CollectProgress): string | undefined {
  if (phase === 'ownerclan') return '오너클랜 발주 상태 확인 중…'
  if (phase === 'done') return undefined
  const [first, ...further] = stores.filter(({ state }) => state === 'collecting')
  if (first === undefined) {
    return stores.some(({ state }) => state === 'queued') ? '다음 스토어 준비 중…' : undefined
  }
  const rest = further.length > 0 ? ` 외 ${further.length}곳` : ''
  return `${first.title} - ${marketplaces[first.market].shortName} 수집 중…${rest}`
}

export function completionLine(
  progress: CollectProgress,
  kind: Kind,
  clock: (time: number) => string,
): string {
  const { count, error } = progressTotals(progress)
  return [
    '완료',
    `${kind} ${grouped(count)}건`,
    ...(progress.finishedAt === undefined ? [] : [clock(progress.finishedAt)]),
    ...(error > 0 ? [`오류 ${error}곳`] : []),
  ].join(' · ')
}

export function formatRemaining(milliseconds: number): string {
  const minutes = Math.ceil(milliseconds / MINUTE)
  return minutes <= 1 ? '1분 미만 남음' : `약 ${minutes}분 남음`
}

export const remainingLabel = (progress: CollectProgress, now: number): string | undefined =>
  progress.phase === 'done' || progress.estimatedEndAt === undefined
    ? undefined
    : formatRemaining(Math.max(0, progress.estimatedEndAt - now))

export function formatElapsed(milliseconds: number): string {
  const seconds = Math.max(0, Math.floor(milliseconds / SECOND))
  return seconds < 60 ? `${seconds}초 경과` : `${Math.floor(seconds / 60)}분 ${seconds % 60}초 경과`
}

export function chipLabel({ state, title, count = 0 }: CollectStoreRow, kind: Kind): string {
  const labels = {
    done: `✓ ${title} ${grouped(count)}건`,
    error: `! ${title} 오류`,
    skipped: `${title} 건너뜀`,
    collecting: `${title} ${kind} 읽는 중`,
    queued: `${title} 대기`,
  }
  return labels[state]
}

export const doneVisible = (progress: CollectProgress | undefined, now: number): boolean =>
  progress?.phase === 'done' &&
  progress.finishedAt !== undefined &&
  now - progress.finishedAt < DONE_VISIBLE_MS

/** Returns a short text for screens that only mention the collection. */
export function briefProgress(progress: CollectProgress | undefined): string {
  if (progress === undefined || progress.phase === 'done' || progress.stores.length === 0) return '수집 중'
  const { finished, total } = progressTotals(progress)
  return `수집 중 ${finished}/${total}`
}

export const storeWaitLabel = (progress: CollectProgress | undefined, storeId: string): string =>
  progress !== undefined &&
  progress.phase !== 'done' &&
  progress.stores.some((row) => row.storeId === storeId && row.state === 'queued')
    ? '수집 대기'
    : '수집 중'
