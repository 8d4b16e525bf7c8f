import { isRecord, isText } from '../../../shared/base/checks'
import type { Clock } from '../../base/clock'
import { StoreLists } from '../../market/products/store-lists'

/** A product that Toss was asked to create and that its list does not show yet, which may take hours. */
export interface TossPendingRegistration {
  /** The supplier's code. */
  productId: string
  categoryId: number
  /** Its category at the marketplace that the choice went out from. */
  sourcePath?: string
  registeredAt: number
  /** How often the product was corrected before. */
  corrections: number
  /** Toss has said that it creates the product. */
  accepted?: true
}

/** A product that stands at Toss and is followed until Toss has inspected it. */
export interface TossInspectionItem extends TossPendingRegistration {
  tossProductId: string
  /** Corrections that have failed since the last good one. */
  failures?: number
  /** Toss was asked to delete `tossProductId`. Whoever finds it gone knows by this that it was us. */
  deleting?: true
  /** `tossProductId` was deleted. */
  deleted?: true
  /** Why the product is given up. Only its deletion is left to do. */
  permanentReason?: string
  /** The category that it gets in a correction that is not finished. */
  replacementCategoryId?: number
}

const isPending = (value: unknown): value is TossPendingRegistration =>
  isRecord(value) &&
  typeof value.productId === 'string' &&
  typeof value.categoryId === 'number' &&
  typeof value.registeredAt === 'number' &&
  typeof value.corrections === 'number'

const isInspected = (value: unknown): value is TossInspectionItem =>
  isRecord(value) && typeof value.tossProductId === 'string' && isPending(value)

type Deps = ConstructorParameters<typeof TrackedProducts>[0]

/**
 * What becomes of the products that were sent to Toss, in three lists for each store. Every function throws when a list
 * can't be read: whoever went on without it might register a product twice.
 */
export class TrackedProducts {
  readonly #pending: StoreLists<TossPendingRegistration>
  readonly #inspected: StoreLists<TossInspectionItem>
  readonly #blocked: StoreLists<string>

  constructor(deps: { clock: Pick<Clock, 'now'>; file: (name: string) => string }) {
    this.#pending = listsIn(deps, 'toss-registration-pending', isPending)
    this.#inspected = listsIn(deps, 'toss-inspection', isInspected)
    this.#blocked = listsIn(deps, 'toss-blocked', isText)
  }

  pending(storeId: string): TossPendingRegistration[] {
    return this.#pending.read(storeId)
  }

  /** Call it before the product is sent: if the answer is lost, this is how the product is found again. */
  addPending(storeId: string, registration: TossPendingRegistration) {
    const others = this.pending(storeId).filter(({ productId }) => productId !== registration.productId)
    this.#pending.save(storeId, [...others, registration])
  }

  acceptPending(storeId: string, productId: string) {
    const registration = this.pending(storeId).find((other) => other.productId === productId)
    if (registration) this.addPending(storeId, { ...registration, accepted: true })
  }

  removePending(storeId: string, productId: string) {
    const all = this.pending(storeId)
    const others = all.filter((other) => other.productId !== productId)
    if (others.length < all.length) this.#pending.save(storeId, others)
  }

  /** Products that the store gets without another run: they are not listed yet, or about to stand in another category. */
  coming(storeId: string): ReadonlySet<string> {
    const replaced = this.inspected(storeId).filter(
      ({ deleted, permanentReason }) => deleted && !permanentReason,
    )
    return new Set([...this.pending(storeId), ...replaced].map(({ productId }) => productId))
  }

  inspected(storeId: string): TossInspectionItem[] {
    return this.#inspected.read(storeId)
  }

  /** Replaces what was known of the product. */
  follow(storeId: string, item: TossInspectionItem) {
    const all = this.inspected(storeId)
    const place = all.findIndex(({ productId }) => productId === item.productId)
    this.#inspected.save(storeId, place === -1 ? [...all, item] : all.with(place, item))
  }

  unfollow(storeId: string, productId: string) {
    const others = this.inspected(storeId).filter((other) => other.productId !== productId)
    this.#inspected.save(storeId, others)
  }

  /** The supplier's codes of products that Toss will never sell. */
  blocked(storeId: string): string[] {
    return this.#blocked.read(storeId)
  }

  block(storeId: string, productId: string) {
    this.#blocked.save(storeId, [...new Set([...this.blocked(storeId), productId])])
  }
}

const listsIn = <Item>({ clock, file }: Deps, folder: string, isItem: (value: unknown) => value is Item) =>
  new StoreLists({
    clock,
    folder: file(folder),
    isItem,
    damaged: {
      area: 'toss',
      operation: 'inspection',
      code: 'TOSS_LIST_DAMAGED',
      message: '토스 검수 대기열이 손상되어 원본을 보존했습니다. 앱 상태에서 확인하세요.',
      fails: true,
    },
  })
