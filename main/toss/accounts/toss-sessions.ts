import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { isRecord } from '../../../shared/base/checks'
import type { Clock } from '../../base/clock'
import { addMissing, type KeptState, keepState } from '../../base/state-file'
import type { AccountSlot, AccountSlots } from '../../market/market-session'

/** A shop that a seller's account manages. */
export interface TossMerchant {
  merchantId: number
  merchantName: string
}

/** The browser session of one seller account, which may manage several shops. */
export interface TossSessionSlot extends AccountSlot {
  /** Shown to the seller. */
  readonly label: string
  merchantUserId?: number
  /** As of the last login. */
  merchants: TossMerchant[]
  /** The time of the last finished login; 0 if there was none. */
  loggedInAt: number
}

interface TossSessionsState {
  slots: TossSessionSlot[]
  /** The slot that the person chose for a store. */
  preferredSlot: Map<string, string>
}

interface TossSessionsDeps {
  dataFolder: string
  clock: Pick<Clock, 'now' | 'after'>
}

const LABEL = '토스 계정 '

/** The Toss accounts of this computer, and which of them serves which store. */
export class TossSessions implements AccountSlots<TossSessionSlot> {
  #slots: TossSessionSlot[] = []
  readonly #preferred = new Map<string, string>()
  /** The shop of each store. */
  #merchants: ReadonlyMap<string, number> = new Map()
  readonly #kept: KeptState

  constructor(private readonly deps: TossSessionsDeps) {
    this.#kept = keepState({
      file: join(deps.dataFolder, 'toss-sessions.json'),
      clock: deps.clock,
      parse: parseState,
      take: ({ slots, preferredSlot }) => {
        this.#slots.push(...slots)
        addMissing(this.#preferred, preferredSlot)
      },
      content: () => ({ slots: this.#slots, preferredSlot: Object.fromEntries(this.#preferred) }),
    })
  }

  get all(): readonly TossSessionSlot[] {
    return this.#slots
  }

  setStores(merchants: ReadonlyMap<string, number>) {
    this.#merchants = merchants
  }

  get(storeId: string): TossSessionSlot | undefined {
    const merchantId = this.#merchants.get(storeId)
    if (merchantId === undefined) return undefined
    const preferred = this.#slots.find(({ slotId }) => slotId === this.#preferred.get(storeId))
    if (preferred && hasMerchant(preferred, merchantId)) return preferred
    const [latest] = this.#slots
      .filter((slot) => hasMerchant(slot, merchantId))
      .toSorted((a, b) => b.loggedInAt - a.loggedInAt)
    // The store's first login is still open, or another account has logged in there.
    return latest ?? preferred
  }

  stores({ slotId }: AccountSlot): string[] {
    return [...this.#merchants.keys()].filter((storeId) => this.get(storeId)?.slotId === slotId)
  }

  create(): TossSessionSlot {
    const slotId = randomUUID()
    const taken = new Set(this.#slots.map(({ label }) => label))
    let number = 1
    while (taken.has(`${LABEL}${number}`)) number++
    const slot = {
      slotId,
      partition: partitionOf(slotId),
      label: `${LABEL}${number}`,
      merchants: [],
      loggedInAt: 0,
    }
    this.#slots.push(slot)
    this.#kept.trySave()
    return slot
  }

  prefer(storeId: string, { slotId }: AccountSlot) {
    this.#preferred.set(storeId, slotId)
    this.#kept.trySave()
  }

  /** Records whose account has logged in, and its shops. */
  loggedIn(slot: TossSessionSlot, merchantUserId: number, merchants: readonly TossMerchant[]) {
    Object.assign(slot, { merchantUserId, merchants: [...merchants], loggedInAt: this.deps.clock.now() })
    this.#kept.trySave()
  }

  removeStore(storeId: string) {
    this.#preferred.delete(storeId)
    this.#merchants = new Map([...this.#merchants].filter(([id]) => id !== storeId))
    this.#kept.trySave()
  }

  remove({ slotId }: AccountSlot) {
    this.#slots = this.#slots.filter((slot) => slot.slotId !== slotId)
    for (const [storeId, id] of this.#preferred) if (id === slotId) this.#preferred.delete(storeId)
    this.#kept.trySave()
  }
}

export const hasMerchant = ({ merchants }: Pick<TossSessionSlot, 'merchants'>, merchantId: number): boolean =>
  merchants.some((merchant) => merchant.merchantId === merchantId)

const partitionOf = (slotId: string) => `persist:toss-${slotId}`

function parseState(json: unknown): TossSessionsState {
  if (isRecord(json) && Array.isArray(json.slots) && isRecord(json.preferredSlot)) {
    const preferredSlot = Object.entries(json.preferredSlot)
    if (json.slots.every(isSlot) && preferredSlot.every(isTextEntry)) {
      return { slots: json.slots, preferredSlot: new Map(preferredSlot) }
    }
  }
  throw new TypeError('토스 세션 저장 형식 오류')
}

const isTextEntry = (entry: [string, unknown]): entry is [string, string] => typeof entry[1] === 'string'

const isSlot = (json: unknown): json is TossSessionSlot =>
  isRecord(json) &&
  typeof json.slotId === 'string' &&
  json.partition === partitionOf(json.slotId) &&
  typeof json.label === 'string' &&
  Number.isFinite(json.loggedInAt) &&
  (json.merchantUserId === undefined || Number.isFinite(json.merchantUserId)) &&
  Array.isArray(json.merchants) &&
  json.merchants.every(isMerchant)

const isMerchant = (json: unknown): json is TossMerchant =>
  isRecord(json) && isMerchantId(json.merchantId) && typeof json.merchantName === 'string'

export const isMerchantId = (value: unknown): value is number => Number.isFinite(value) && Number(value) > 0
