import { randomUUID } from 'node:crypto'
import { isRecord, recordOf } from '../../shared/base/checks'
import type { MarketArea } from '../../shared/market/marketplace'
import type { Clock } from '../base/clock'
import { addMissing, type KeptState, keepState, type StateFile } from '../base/state-file'
import type { AccountSlot, AccountSlots } from './market-session'

/** The slot of an account whose shops have numbers at the marketplace. */
export interface NumberedSlot extends AccountSlot {
  /** Names the account for the seller. */
  readonly label: string
  /** When its last login finished; 0 if none has. */
  loggedInAt: number
}

interface AccountRegistryDeps<Slot extends NumberedSlot> {
  file: StateFile
  clock: Pick<Clock, 'now' | 'after'>
  market: Exclude<MarketArea, 'smartstore'>
  /** Labels are this text and a number. */
  labelled: string
  /** Adds what the marketplace tells of an account. `saved` is empty for a new slot. Throws if it is not valid. */
  complete: (slot: NumberedSlot, saved: Record<string, unknown>) => Slot
  /** The numbers of the account's shops, as its last login has shown them. */
  shopsOf: (slot: Slot) => readonly number[]
}

/**
 * The accounts of a marketplace on this computer, and which of them serves which store. A store belongs to the account
 * that has its shop; `prefer` decides when several have it, and until the first login has shown what the account has.
 */
export class AccountRegistry<Slot extends NumberedSlot> implements AccountSlots<Slot> {
  #slots: Slot[] = []
  readonly #preferred = new Map<string, string>()
  /** The shop of each store. */
  #shops: ReadonlyMap<string, number | undefined> = new Map()
  readonly #kept: KeptState

  constructor(private readonly deps: AccountRegistryDeps<Slot>) {
    this.#kept = keepState({
      ...deps,
      parse: (json) => this.#parse(json),
      take: ({ slots, preferred }) => {
        const present = new Set(this.#slots.map(({ slotId }) => slotId))
        this.#slots.unshift(...slots.filter(({ slotId }) => !present.has(slotId)))
        addMissing(this.#preferred, preferred)
      },
      content: () => ({ slots: this.#slots, preferredSlot: Object.fromEntries(this.#preferred) }),
      forget: () => {
        this.#slots = []
        this.#preferred.clear()
      },
      write: { flush: true, flushFolder: true },
    })
  }

  get all(): readonly Slot[] {
    return this.#slots
  }

  /** Call it with every new list of the seller's stores. */
  setStores(shops: ReadonlyMap<string, number | undefined>) {
    this.#shops = shops
  }

  get(storeId: string): Slot | undefined {
    const shop = this.#shops.get(storeId)
    if (!shop) return undefined
    const preferred = this.#slots.find(({ slotId }) => slotId === this.#preferred.get(storeId))
    const serving = this.#slots.filter((slot) => this.deps.shopsOf(slot).includes(shop))
    if (preferred && (serving.length === 0 || serving.includes(preferred))) return preferred
    return serving.toSorted((a, b) => b.loggedInAt - a.loggedInAt).at(0)
  }

  /** Whether the last login of this slot has shown the store's shop. */
  hasShop(slot: Slot, storeId: string): boolean {
    const shop = this.#shops.get(storeId)
    return shop !== undefined && this.deps.shopsOf(slot).includes(shop)
  }

  stores({ slotId }: AccountSlot): string[] {
    return [...this.#shops.keys()].filter((storeId) => this.get(storeId)?.slotId === slotId)
  }

  prefer(storeId: string, { slotId }: AccountSlot) {
    this.#preferred.set(storeId, slotId)
    this.#kept.trySave()
  }

  create(): Slot {
    const { market, labelled, complete } = this.deps
    const labels = new Set(this.#slots.map(({ label }) => label))
    let number = 1
    while (labels.has(`${labelled} ${number}`)) number++
    const slotId = randomUUID()
    const label = `${labelled} ${number}`
    const slot = complete({ slotId, partition: partitionOf(market, slotId), label, loggedInAt: 0 }, {})
    this.#slots.push(slot)
    this.#kept.trySave()
    return slot
  }

  /** Call it when a login has finished, with what it has shown of the account. */
  loggedIn(slot: Slot, account: Partial<Omit<Slot, keyof NumberedSlot>>) {
    Object.assign(slot, account, { loggedInAt: this.deps.clock.now() })
    this.#kept.trySave()
  }

  /** Whether a login has finished since then, so that what was heard of the account before counts no more. */
  hasLoggedInSince({ slotId }: AccountSlot, time: number): boolean {
    const { loggedInAt = 0 } = this.#slots.find((slot) => slot.slotId === slotId) ?? {}
    // One that is yet to come tells nothing: the clock was set back.
    return loggedInAt > time && loggedInAt <= this.deps.clock.now()
  }

  /** Forgets a slot. The caller clears its browser session. */
  remove({ slotId }: AccountSlot) {
    this.#slots = this.#slots.filter((slot) => slot.slotId !== slotId)
    for (const [storeId, id] of this.#preferred) if (id === slotId) this.#preferred.delete(storeId)
    this.#kept.trySave()
  }

  /** The account stays for its other stores. */
  removeStore(storeId: string) {
    this.#preferred.delete(storeId)
    this.#shops = new Map([...this.#shops].filter(([id]) => id !== storeId))
    this.#kept.trySave()
  }

  #parse(json: unknown): { slots: Slot[]; preferred: Map<string, string> } {
    const { slots, preferredSlot } = recordOf(json)
    if (!Array.isArray(slots) || !isRecord(preferredSlot)) throw new TypeError('No list of accounts')
    const preferred = new Map<string, string>()
    for (const [storeId, slotId] of Object.entries(preferredSlot)) {
      if (typeof slotId !== 'string') throw new TypeError('Not the id of an account')
      preferred.set(storeId, slotId)
    }
    return { slots: slots.map((slot) => this.#parseSlot(recordOf(slot))), preferred }
  }

  #parseSlot(saved: Record<string, unknown>): Slot {
    const { slotId, partition, label, loggedInAt } = saved
    const { market, complete } = this.deps
    if (typeof slotId !== 'string' || partition !== partitionOf(market, slotId)) {
      throw new TypeError('Not the session of an account')
    }
    if (typeof label !== 'string' || typeof loggedInAt !== 'number') throw new TypeError('Not an account')
    return complete({ slotId, partition, label, loggedInAt }, saved)
  }
}

const partitionOf = (market: MarketArea, slotId: string) => `persist:${market}-${slotId}`
