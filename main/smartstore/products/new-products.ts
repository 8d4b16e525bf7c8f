import { DAY, MINUTE, SECOND } from '../../../shared/base/time'
import type { Clock } from '../../base/clock'
import { CodedError } from '../../base/errors'
import type { DeleteProductRow } from '../../market/products/deletion'
import type { CenterWorkContext } from '../center/center-session'
import { deletePort } from './deletion'

const CHUNK = 100
const POLL_MS = 1.5 * SECOND
const LIMIT_MS = 3 * MINUTE

interface NewProductsOptions {
  clock: Pick<Clock, 'now' | 'sleep'>
  /** The registration's own visit to the center. */
  center: CenterWorkContext
  /** Products that were registered just now and that the center has stopped at once. */
  rows: readonly DeleteProductRow[]
}

/**
 * Deletes products that are too new to have sold, so that others can take their places. Returns the ids of those that the
 * center no longer lists. Rejects when it is not known what has become of a hundred of them.
 */
export async function deleteNewlyRegisteredProducts({
  clock,
  center: { accountId, run },
  rows,
}: NewProductsOptions): Promise<string[]> {
  const deleted: string[] = []
  for (let first = 0; first < rows.length; first += CHUNK) {
    const chunk = rows.slice(first, first + CHUNK)
    const isNew = ({ registeredAt }: DeleteProductRow) => clock.now() - registeredAt < DAY
    if (chunk.some((row) => row.accountId !== accountId || row.status !== 'SUSPENSION' || !isNew(row))) {
      throw new Error('판매중지 교체 대상이 올바르지 않습니다.')
    }
    // The center changes one batch at a time.
    await run((page) => deletePort(page).startDelete(chunk.map(({ id }) => id)))
    const sentAt = clock.now()
    while (!(await run((page) => deletePort(page).progress()))?.completed) {
      if (clock.now() - sentAt >= LIMIT_MS) {
        throw new CodedError('DELETE_TIMEOUT', '판매중지 상품 삭제 확인 시간 초과', { cls: 'upstream' })
      }
      await clock.sleep(POLL_MS)
    }
    // One without a channel number cannot be looked up again.
    const findable = chunk.filter(({ channelNos }) => channelNos.length > 0)
    const channelNos = findable.flatMap((row) => row.channelNos.slice(0, 1))
    const remaining = async () => {
      const listed = await run((page) => deletePort(page).findByChannelNos(channelNos))
      return new Set(listed.filter(({ status }) => status !== 'DELETE').map(({ id }) => id))
    }
    let kept = await remaining()
    if (kept.size > 0) {
      // The center's list may be a moment behind.
      await clock.sleep(POLL_MS)
      kept = await remaining()
    }
    deleted.push(...findable.map(({ id }) => id).filter((id) => !kept.has(id)))
  }
  return deleted
}
