import { createHash, randomUUID } from 'node:crypto'
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Clock } from '../../base/clock'
import { moveAside, readState, writeState } from '../../base/state-file'
import type { AccountSlot, AccountSlots } from '../../market/market-session'

/** The browser session of one Naver login, which may reach several stores. */
export interface NaverSessionSlot extends AccountSlot {
  readonly createdAt: number
  /** The stores that the login saw last, as hashes in their order; empty while it is logged out. */
  channelHashes: string[]
}

interface NaverSessionsState {
  slots: NaverSessionSlot[]
  /** The slot of each store. */
  mapping: Map<string, string>
  /** Stores that were looked up among the sessions of earlier versions. */
  migrated: Set<string>
  /** The slot that the person chose when adding the store. */
  preferredSlot: Map<string, string>
  /** The slot that a store had before its logout. */
  lastSlot: Map<string, string>
  /** Slots that are no longer used, until their browser sessions are cleared. */
  removed: NaverSessionSlot[]
}

interface NaverSessionsDeps {
  dataFolder: string
  clock: Pick<Clock, 'now'>
}

/** Accounts are kept and compared by it only: the file tells nobody whose they are. */
export const channelHash = (accountId: string): string =>
  createHash('sha256').update(accountId).digest('hex').slice(0, 12)

/** The name of a slot for the page and the log. */
export const slotLogId = ({ slotId }: AccountSlot): string => channelHash(slotId).slice(0, 6)

/**
 * The Naver logins of this computer and the stores that each of them serves. Which stores a login reaches is learned
 * anew in every run, by `update`: what the file says about it is no proof that the login still stands.
 */
export class NaverSessions implements AccountSlots<NaverSessionSlot> {
  readonly #file: string
  readonly #state: NaverSessionsState
  /** Slots whose stores were confirmed in this run. */
  readonly #verified = new Set<string>()
  /** Slots whose first login is still to come. When we end before it, the next run clears what it left. */
  readonly #unused = new Set<string>()

  constructor(private readonly deps: NaverSessionsDeps) {
    this.#file = join(deps.dataFolder, 'naver-sessions.json')
    const reading = readState(this.#file, parseState)
    // The accounts have to log in again then.
    if (reading.state === 'damaged' || reading.state === 'unreadable') moveAside(this.#file, deps.clock.now())
    this.#state = reading.state === 'read' ? reading.content : parseState({ slots: [], mapping: {} })
  }

  /** A copy, for loops that wait for something: a slot may leave meanwhile (see `has`). */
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

  /** The slot that now holds this one's login: itself, unless it was merged into another one. */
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
    this.#save()
    return slot
  }

  prefer(storeId: string, { slotId }: AccountSlot) {
    this.#state.preferredSlot.set(storeId, slotId)
    this.#state.mapping.set(storeId, slotId)
    this.#save()
  }

  /** The slot is logged out. It stays for the next login. */
  logOut(slot: NaverSessionSlot) {
    this.#unmap(slot)
    slot.channelHashes = []
    this.#save()
  }

  /** Takes a slot away whose first login never happened. */
  remove(slot: NaverSessionSlot) {
    this.#unmap(slot)
    this.#drop(slot)
    this.#save()
  }

  /** What the last run did not get to clear is cleared by the next one. */
  get removed(): NaverSessionSlot[] {
    return [...this.#state.removed]
  }

  cleared(slot: NaverSessionSlot) {
    this.#state.removed = without(slot, this.#state.removed)
    this.#save()
  }

  removeStore(storeId: string) {
    const { mapping, preferredSlot, lastSlot } = this.#state
    for (const map of [mapping, preferredSlot, lastSlot]) map.delete(storeId)
    this.#save()
  }

  /** Takes over the sessions that earlier versions kept for each store. Their stores come with the next check. */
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
    if (fresh.length > 0) this.#save()
  }

  /**
   * The slot's login was just seen to reach these accounts. Gives every store the slot that serves it now; `accounts`
   * tells the account of each store. Slots that turned out to hold the same login become one, the newest. The others
   * are answered, for their browser sessions to be cleared.
   */
  update(
    slot: NaverSessionSlot,
    channels: readonly string[],
    accounts: ReadonlyMap<string, string | undefined>,
  ): NaverSessionSlot[] {
    slot.channelHashes = [...new Set(channels.map(channelHash))].toSorted()
    this.#verified.add(slot.slotId)
    this.#unused.delete(slot.slotId)
    for (const [storeId, accountId] of accounts) this.#remap(storeId, accountId, slot)
    const removed = this.#merge(slot)
    this.#save()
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
    // Its own check is still to come.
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

  /** Read as a list: a store's id never becomes part of a path. */
  #keptPartitions(): string[] {
    try {
      return readdirSync(join(this.deps.dataFolder, 'Partitions'))
    } catch {
      return []
    }
  }

  #save() {
    const { slots, mapping, migrated, preferredSlot, lastSlot, removed } = this.#state
    const isUnused = ({ slotId }: AccountSlot) => this.#unused.has(slotId)
    try {
      writeState(this.#file, {
        slots: slots.filter((slot) => !isUnused(slot)),
        mapping: Object.fromEntries(mapping),
        migrated: [...migrated],
        preferredSlot: Object.fromEntries(preferredSlot),
        lastSlot: Object.fromEntries(lastSlot),
        removed: [...removed, ...slots.filter(isUnused)],
      })
    } catch {
      // The next change writes it all again. Until then the logins stand: their orders are still to be read.
    }
  }
}

const isSlot = (slotId: string) => (slot: AccountSlot) => slot.slotId === slotId

const without = ({ slotId }: AccountSlot, slots: readonly NaverSessionSlot[]) =>
  slots.filter((slot) => slot.slotId !== slotId)

const byAge = (a: NaverSessionSlot, b: NaverSessionSlot) =>
  a.createdAt - b.createdAt || (a.slotId < b.slotId ? -1 : 1)

/** Two logins without any store have nothing in common. */
export const holdSameAccount = (a: NaverSessionSlot, b: NaverSessionSlot): boolean =>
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
