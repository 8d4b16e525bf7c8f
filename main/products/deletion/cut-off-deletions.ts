import { isListOf, isRecord, isText } from '../../../shared/base/checks'
import { outside } from '../../../shared/base/outside-text'
import type { LocalNotice } from '../../../shared/notices/notice-record'
import type { DeleteTarget } from '../../../shared/products/keeping/deletion-record'
import type { Store } from '../../../shared/stores/store-record'
import type { Clock } from '../../base/clock'
import { addMissing, keepState, type KeptState, savedMap } from '../../base/state-file'

/** So many products are named to the seller. */
const MOST_NAMES = 5

type Product = Pick<DeleteTarget, 'channelProductNo' | 'productName'>

interface CutOffDeletionsDeps {
  clock: Clock
  file: string
}

interface TellDeps {
  listStores: () => Promise<readonly Store[]>
  isLoggedIn: (storeId: string) => Promise<boolean>
  /** Those that the store still has. */
  standing: (storeId: string, channelNos: readonly string[]) => Promise<{ channelNos: readonly string[] }[]>
  notice: (notices: LocalNotice[]) => void
}

/**
 * Remembers what a person has asked to delete, for as long as it is being deleted. When the application ends before, the next
 * one looks what is gone, and tells.
 */
export class CutOffDeletions {
  readonly #running = new Map<string, readonly Product[]>()
  /** Left by an earlier run of the application. */
  readonly #cutOff = new Map<string, readonly Product[]>()
  readonly #kept: KeptState

  constructor(private readonly deps: CutOffDeletionsDeps) {
    this.#kept = keepState({
      ...deps,
      parse: (json) => savedMap(json, isListOf(isProduct)),
      take: (saved) => addMissing(this.#cutOff, saved),
      content: () => Object.fromEntries([...this.#cutOff, ...this.#running]),
    })
  }

  /** Call it right before the first of them is sent. */
  begin(storeId: string, targets: readonly DeleteTarget[]) {
    if (this.#running.has(storeId)) return
    this.#running.set(
      storeId,
      targets.map(({ channelProductNo, productName }) => ({ channelProductNo, productName })),
    )
    this.#kept.trySave()
  }

  end(storeId: string) {
    if (this.#running.delete(storeId)) this.#kept.trySave()
  }

  readonly tell = async ({ listStores, isLoggedIn, standing, notice }: TellDeps) => {
    if (this.#cutOff.size === 0) return
    const stores = await listStores()
    for (const [storeId, products] of this.#cutOff) {
      const store = stores.find((one) => one.storeId === storeId)
      if (store === undefined || !(await isLoggedIn(storeId))) continue
      const rows = await standing(
        storeId,
        products.map(({ channelProductNo }) => channelProductNo),
      )
      const left = new Set(rows.flatMap(({ channelNos }) => channelNos))
      const gone = products.filter(({ channelProductNo }) => !left.has(channelProductNo))
      const names = gone.slice(0, MOST_NAMES).map(({ productName }) => productName)
      const more = gone.length > names.length ? ` 외 ${gone.length - names.length}개` : ''
      const which = gone.length > 0 ? `(${outside(names.join(', '))}${more})` : ''
      const createdAt = this.deps.clock.now()
      notice([
        {
          notificationId: `deletion-cut-off:${storeId}:${createdAt}`,
          createdAt,
          handler: 'human',
          type: 'deletion-cut-off',
          title: `${store.title || storeId}: 상품을 삭제하는 중에 앱이 종료되었습니다`,
          body: `요청한 상품 ${products.length}개 가운데 ${gone.length}개가 삭제되었습니다${which}. 나머지는 그대로 있습니다.`,
          storeId,
        },
      ])
      this.#cutOff.delete(storeId)
      this.#kept.trySave()
    }
  }
}

const isProduct = (value: unknown): value is Product =>
  isRecord(value) && isText(value.channelProductNo) && isText(value.productName)
