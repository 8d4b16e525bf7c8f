import { createHash, randomUUID } from 'node:crypto'
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Clock } from '../../base/clock'
import { addMissing, type FileOf, type KeptState, keepState } from '../../base/state-file'
import type { AccountSlot, AccountSlots } from '../../market/market-session'

/** The browser session of one Naver login, which may reach several stores. */
export interface NaverSessionSlot extends AccountSlot {
  readonly createdAt: number
  /** Hashes of the login's stores, in the center's order. Empty while the account is logged out. */
  channelHashes: string[]
}

interface NaverSessionsState {
  slots: NaverSessionSlot[]
  /** The slot of each store. */
  mapping: Map<string, string>
  /** Stores for which a session of their own has already been searched. */
  migrated: Set<string>
  /** The slot that the person chose when adding the store. */
  preferredSlot: Map<string, string>
  /** The slot that a store had before its logout. */
  lastSlot: Map<string, string>
  /** Slots that were removed, but whose browser sessions are not cleared yet. */
  removed: NaverSessionSlot[]
}

interface NaverSessionsDeps {
  /** Holds the browser sessions of older versions. */
  dataFolder: string
  file: FileOf
  clock: Pick<Clock, 'now' | 'after'>
}

/** Only hashes of account ids are saved, so the file doesn't reveal whose accounts they are. */
export const channelHash = (accountId: string): string =>
  createHash('sha256').update(accountId).digest('hex').slice(0, 12)

/** The name of a slot for the page and the log. */
export const slotLogId = ({ slotId }: AccountSlot): string => channelHash(slotId).slice(0, 6)

/**
 * The Naver logins of this computer, and which stores each has. `update` confirms that in every run, because a login in
 * the file may have ended.
 */
export class NaverSessions implements AccountSlots<NaverSessionSlot> {
  readonly #kept: KeptState
  readonly #state = parseState({ slots: [], mapping: {} })
  /** Slots whose stores were confirmed in this run. */
  readonly #verified = new Set<string>()
  /** New slots without a finished login. If the application ends before that, the next run removes them. */
  readonly #unused = new Set<string>()

  constructor(private readonly deps: NaverSessionsDeps) {
    // If the file is damaged, all accounts have to log in again.
    this.#kept = keepState({
      file: deps.file('naver-sessions.json'),
      clock: deps.clock,
      parse: parseState,
      take: (saved) => this.#add(saved),
      content: () => this.#document(),
      forget: () => this.#forget(),
      write: { flush: true, flushFolder: true },
    })
  }

  /** A copy, so that loops can wait between slots. A slot may be removed meanwhile (see `has`). */
  get all(): NaverSessionSlot[] {
    return [...this.#state.slots]
  }

  has({ slotId }: AccountSlot): boolean {
    return this.#slot(slotId) !== undefined
  }

  get(storeId: string): NaverSessionSlot | undefined {
    return this.#slot(this.#state.mapping.get(storeId))
  }

  stores({ slotId }: AccountSlot): string[] {
    return [...this.#state.mapping].filter(([, id]) => id === slotId).map(([storeId]) => storeId)
  }

  formerSlot(storeId: string): NaverSessionSlot | undefined {
    return this.get(storeId) ? undefined : this.#slot(this.#state.lastSlot.get(storeId))
  }

  /** The slot that has this one's login now: the same one, unless it was merged into another. */
  successor(slot: NaverSessionSlot): NaverSessionSlot | undefined {
    return this.has(slot) ? slot : this.#state.slots.find((other) => holdSameAccount(slot, other))
  }

  label(slot: NaverSessionSlot): string {
    const place = this.#state.slots.toSorted((a, b) => byAge(a, b)).findIndex(isSlot(slot.slotId))
    return `네이버 계정 ${place + 1} · 스토어 ${this.stores(slot).length}개`
  }

  create(): NaverSessionSlot {
    const slotId = randomUUID()
    const createdAt = this.deps.clock.now()
    const slot = { slotId, partition: `persist:naver-${slotId}`, createdAt, channelHashes: [] }
    this.#state.slots.push(slot)
    this.#unused.add(slotId)
    this.#kept.trySave()
    return slot
  }

  prefer(storeId: string, { slotId }: AccountSlot) {
    this.#state.preferredSlot.set(storeId, slotId)
    this.#state.mapping.set(storeId, slotId)
    this.#kept.trySave()
  }

  /** Marks the slot as logged out. It is kept for the next login. */
  logOut(slot: NaverSessionSlot) {
    this.#unmap(slot)
    slot.channelHashes = []
    this.#kept.trySave()
  }

  /** Removes a slot whose first login never finished. */
  remove(slot: NaverSessionSlot) {
    this.#unmap(slot)
    this.#drop(slot)
    this.#kept.trySave()
  }

  /** Slots whose browser sessions are still to be cleared, those of the last run included. */
  get removed(): NaverSessionSlot[] {
    return [...this.#state.removed]
  }

  cleared(slot: NaverSessionSlot) {
    this.#state.removed = without(slot, this.#state.removed)
    this.#kept.trySave()
  }

  removeStore(storeId: string) {
    const { mapping, preferredSlot, lastSlot } = this.#state
    for (const map of [mapping, preferredSlot, lastSlot]) map.delete(storeId)
    this.#kept.trySave()
  }

  /** Adopts sessions that were kept for one store each. The next check finds their stores. */
  migrate(storeIds: Iterable<string>) {
    const { migrated, slots } = this.#state
    const fresh = [...storeIds].filter((storeId) => !migrated.has(storeId))
    const kept = fresh.length > 0 ? this.#keptPartitions() : []
    for (const storeId of fresh) {
      migrated.add(storeId)
      if (!kept.includes(`smartstore-${storeId}`)) continue
      slots.push({
        slotId: `legacy-${storeId}`,
        partition: `persist:smartstore-${storeId}`,
        createdAt: this.deps.clock.now() + slots.length,
        channelHashes: [],
      })
    }
    if (fresh.length > 0) this.#kept.trySave()
  }

  /**
   * Records that the slot's login has these accounts, and gives every store the slot that serves it now. `accounts`
   * maps stores to their accounts. Slots with the same login are merged into the newest. Returns the others, whose
   * browser sessions must be cleared.
   */
  update(
    slot: NaverSessionSlot,
    channels: readonly string[],
    accounts: ReadonlyMap<string, string | undefined>,
  ): NaverSessionSlot[] {
    slot.channelHashes = hashesOf(channels.map((accountId) => ({ accountId })))
    this.#verified.add(slot.slotId)
    this.#unused.delete(slot.slotId)
    for (const [storeId, accountId] of accounts) this.#remap(storeId, accountId, slot)
    const removed = this.#merge(slot)
    this.#kept.trySave()
    return removed
  }

  #remap(storeId: string, accountId: string | undefined, updated: NaverSessionSlot) {
    const { mapping, preferredSlot, slots } = this.#state
    const hash = accountId && channelHash(accountId)
    const reaches = (slot: NaverSessionSlot) => hash !== undefined && slot.channelHashes.includes(hash)
    const preferred = this.#slot(preferredSlot.get(storeId))
    if (preferred && reaches(preferred)) {
      mapping.set(storeId, preferred.slotId)
      return
    }
    const current = this.get(storeId)
    // Keep it for now: that slot has not been checked in this run.
    if (current && current !== updated && !this.#verified.has(current.slotId)) return
    preferredSlot.delete(storeId)
    const found = [...(current ? [current] : []), updated, ...slots].find(
      (slot) => this.#verified.has(slot.slotId) && reaches(slot),
    )
    if (found) mapping.set(storeId, found.slotId)
    else mapping.delete(storeId)
  }

  #merge(updated: NaverSessionSlot): NaverSessionSlot[] {
    const { mapping, preferredSlot, slots } = this.#state
    const [winner, ...others] = slots
      .filter((slot) => this.#verified.has(slot.slotId) && holdSameAccount(slot, updated))
      .toSorted((a, b) => byAge(b, a))
    if (winner === undefined) return []
    for (const other of others) {
      for (const map of [mapping, preferredSlot]) {
        for (const [storeId, slotId] of map) if (slotId === other.slotId) map.set(storeId, winner.slotId)
      }
      this.#drop(other)
    }
    return others
  }

  #unmap(slot: NaverSessionSlot) {
    for (const storeId of this.stores(slot)) {
      this.#state.mapping.delete(storeId)
      this.#state.lastSlot.set(storeId, slot.slotId)
    }
    this.#verified.delete(slot.slotId)
  }

  #drop(slot: NaverSessionSlot) {
    this.#verified.delete(slot.slotId)
    this.#state.slots = without(slot, this.#state.slots)
    this.#state.removed.push(slot)
  }

  #slot(slotId: string | undefined): NaverSessionSlot | undefined {
    return slotId === undefined ? undefined : this.#state.slots.find(isSlot(slotId))
  }

  /** Look through the folder instead of building a path from a store's id, which may contain any text. */
  #keptPartitions(): string[] {
    try {
      return readdirSync(join(this.deps.dataFolder, 'Partitions'))
    } catch {
      return []
    }
  }

  #forget() {
    Object.assign(this.#state, parseState({ slots: [], mapping: {} }))
    this.#verified.clear()
    this.#unused.clear()
  }

  /** What was logged in before the file could be read stays as it is. */
  #add({ slots, mapping, migrated, preferredSlot, lastSlot, removed }: NaverSessionsState) {
    const present = this.#state
    const isNew = ({ slotId }: AccountSlot) => ![...present.slots, ...present.removed].some(isSlot(slotId))
    present.slots.push(...slots.filter(isNew))
    present.removed.push(...removed.filter(isNew))
    for (const storeId of migrated) present.migrated.add(storeId)
    addMissing(present.mapping, mapping)
    addMissing(present.preferredSlot, preferredSlot)
    addMissing(present.lastSlot, lastSlot)
  }

  #document() {
    const { slots, mapping, migrated, preferredSlot, lastSlot, removed } = this.#state
    const isUnused = ({ slotId }: AccountSlot) => this.#unused.has(slotId)
    return {
      slots: slots.filter((slot) => !isUnused(slot)),
      mapping: Object.fromEntries(mapping),
      migrated: [...migrated],
      preferredSlot: Object.fromEntries(preferredSlot),
      lastSlot: Object.fromEntries(lastSlot),
      removed: [...removed, ...slots.filter(isUnused)],
    }
  }
}

const isSlot = (slotId: string) => (slot: AccountSlot) => slot.slotId === slotId

const without = ({ slotId }: AccountSlot, slots: readonly NaverSessionSlot[]) =>
  slots.filter((slot) => slot.slotId !== slotId)

const byAge = (a: NaverSessionSlot, b: NaverSessionSlot) =>
  a.createdAt - b.createdAt || (a.slotId < b.slotId ? -1 : 1)

/** By which a login is recognised: those of its stores, in one order. */
export const hashesOf = (channels: readonly { accountId: string }[]): string[] =>
  [...new Set(channels.map(({ accountId }) => channelHash(accountId)))].toSorted()

type Hashes = Pick<NaverSessionSlot, 'channelHashes'>

/** Whether two slots have the same login. Logins without any store are never the same. */
export const holdSameAccount = (a: Hashes, b: Hashes): boolean =>
  a.channelHashes.length > 0 && a.channelHashes.join() === b.channelHashes.join()

function parseState(json: unknown): NaverSessionsState {
  const { slots, mapping, migrated = [], preferredSlot = {}, lastSlot = {}, removed = [] } = Object(json)
  return {
    slots: parseSlots(slots),
    mapping: textMap(mapping),
    migrated: new Set(texts(migrated)),
    preferredSlot: textMap(preferredSlot),
    lastSlot: textMap(lastSlot),
    removed: parseSlots(removed),
  }
}

function parseSlots(json: unknown): NaverSessionSlot[] {
  if (!Array.isArray(json)) throw new TypeError('No list of slots')
  return json.map(parseSlot)
}

function parseSlot(json: unknown): NaverSessionSlot {
  const { slotId, partition, createdAt, channelHashes } = Object(json)
  const fits = typeof slotId === 'string' && typeof partition === 'string' && typeof createdAt === 'number'
  if (!fits) throw new TypeError('Not a slot')
  return { slotId, partition, createdAt, channelHashes: texts(channelHashes) }
}

function texts(json: unknown): string[] {
  if (!Array.isArray(json) || !json.every((entry) => typeof entry === 'string')) {
    throw new TypeError('Not a list of texts')
  }
  return json
}

function textMap(json: unknown): Map<string, string> {
  if (typeof json !== 'object' || json === null) throw new TypeError('Not a map')
  const entries = Object.entries(json)
  texts(entries.map(([, value]) => value))
  return new Map(entries)
}
