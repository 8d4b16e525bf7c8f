import { koreanDay } from '../../../shared/base/time'
import type { LocalNotice } from '../../../shared/notices/notice-record'
import type { Clock } from '../../base/clock'
import { messageOf } from '../../base/errors'

interface Automation {
  /** Names it in the log and in notices. */
  operation: string
  /** For the seller. */
  name: string
  /** Each throws while a record of what was done before cannot be read. Then nothing more may be done by itself. */
  records: readonly (() => unknown)[]
  run: () => Promise<void>
}

/**
 * Runs an automation. While one of its records can't be read the seller is told once a day, because only a person can
 * repair it.
 */
export async function runOnRecords(
  { operation, name, records, run }: Automation,
  { clock, notice }: { clock: Pick<Clock, 'now'>; notice: (notices: LocalNotice[]) => void },
) {
  const reason = records.map(failureOf).find((failure) => failure !== undefined)
  if (reason !== undefined) {
    const now = clock.now()
    notice([
      {
        // No popup is ever shown twice, and this may happen again.
        notificationId: `${operation}:record:${koreanDay(now)}`,
        handler: 'human',
        type: operation,
        orderSeverity: 'important',
        title: `${name} 중지 · 기록 파일 확인 필요`,
        body: reason,
        createdAt: now,
      },
    ])
  }
  await run()
}

function failureOf(record: () => unknown): string | undefined {
  try {
    record()
    return undefined
  } catch (error) {
    return messageOf(error)
  }
}
