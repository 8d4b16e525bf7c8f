import type { IpcResult } from '../../../shared/bridge-contract'

export const NOT_ASKED = '앞의 주문들에 응답이 없어 발주하지 않았습니다. 잠시 후 다시 시도하세요.'

/** The marketplace or the supplier has not answered, or nobody could read what it said. */
const SILENCE = ['ORDER_UNCHECKED', 'OC_UNCERTAIN', 'OC_TIMEOUT', 'OC_GATEWAY', 'OC_NETWORK']

/**
 * The stores whose last two orders got no answer. Each further one would keep the seller waiting for minutes, and might
 * become a purchase of which nobody knows whether it was made.
 */
export class SilentStores {
  readonly #inARow = new Map<string, number>()

  has(storeId: string): boolean {
    return (this.#inARow.get(storeId) ?? 0) >= 2
  }

  heard(storeId: string, answer: IpcResult) {
    const isSilence = !answer.ok && SILENCE.includes(answer.error.code)
    this.#inARow.set(storeId, isSilence ? (this.#inARow.get(storeId) ?? 0) + 1 : 0)
  }
}
