import { isSameJson } from '../../shared/base/json'
import type { OrderLine } from '../../shared/orders/order-line'
import { lineKey } from '../../shared/orders/order-view'
import type { FirstOrders, LinesBefore, OrdersUpdate } from '../../shared/orders/orders-update'
import { shownLines } from '../../shared/orders/shown-orders'
import type { OrdersSnapshot } from '../../shared/orders/snapshot'

/** So many lines make a message of some megabytes, which holds up nobody. */
export const LINES_AT_ONCE = 1500

interface PublishedOrdersDeps {
  current: () => OrdersSnapshot
  emit: (update: OrdersUpdate) => void
}

interface Told {
  number: number
  snapshot: OrdersSnapshot
  lines: readonly OrderLine[]
}

/** Tells the page of the orders: all of them once, and then only of what has changed. */
export class PublishedOrders {
  #told: Told = { number: 0, snapshot: emptyBoard, lines: [] }
  /** Lines that the board has changed in place since they were told. */
  readonly #changed = new Set<OrderLine>()
  /** What somebody is reading part by part. */
  #read: Told | undefined

  constructor(private readonly deps: PublishedOrdersDeps) {}

  readonly changed = (line: OrderLine) => void this.#changed.add(line)

  readonly tell = () => {
    const { snapshot: before, number } = this.#told
    const snapshot = this.deps.current()
    if (this.#changed.size === 0 && isSameState(before, snapshot)) return
    const linesIn = this.#compare()
    const orders = linesIn(snapshot.orders)
    const earlier = snapshot.earlier && linesIn(snapshot.earlier)
    // After a number that was left out the page reads everything anew, part by part.
    const isLong = orders.length + (earlier?.length ?? 0) > LINES_AT_ONCE
    const next = number + (isLong ? 2 : 1)
    this.#told = { number: next, snapshot, lines: shownLines(snapshot) }
    this.#changed.clear()
    this.deps.emit({
      ...snapshot,
      number: next,
      ...(isLong ? { orders: [], earlier: [] } : { orders, earlier }),
    })
  }

  readonly get = (): FirstOrders => {
    // What is told from now on builds on this.
    this.tell()
    const { number, snapshot, lines } = this.#told
    if (lines.length <= 2 * LINES_AT_ONCE) return { ...snapshot, number }
    this.#read = this.#told
    const { orders, earlier = [] } = snapshot
    const following = { orders: orders.length, earlier: earlier.length, size: LINES_AT_ONCE }
    return { ...snapshot, number, orders: [], earlier: [], following }
  }

  /** The next lines of this state. None when it can't be read any more. */
  readonly getMore = (number: number, from: number): readonly OrderLine[] => {
    if (this.#read?.number !== number) return []
    const { lines } = this.#read
    const to = from + LINES_AT_ONCE
    if (to >= lines.length) this.#read = undefined
    return lines.slice(from, to)
  }

  /** Returns what finds the lines of a list among those that were told before. */
  #compare() {
    const { lines: before } = this.#told
    /** By store, because mostly one has changed and there are tens of thousands of lines. */
    const places = new Map<string, ReadonlyMap<string, number>>()
    const placesOf = (storeId: string) => {
      const known = places.get(storeId)
      if (known !== undefined) return known
      const own = new Map<string, number>()
      for (const [place, line] of before.entries()) {
        if (line.storeId === storeId) own.set(lineKey(line), place)
      }
      places.set(storeId, own)
      return own
    }
    const isTold = (line: OrderLine, place: number) => {
      const told = before[place]
      if (told === undefined || this.#changed.has(told)) return false
      // Each reading of a store brings new lines, and most are as they were.
      return told === line || isSameJson(told, line)
    }
    return (lines: readonly OrderLine[]) => {
      const parts: (OrderLine | LinesBefore)[] = []
      let [from, to] = [0, 0]
      const goOnAt = (place: number) => {
        if (to > from) parts.push([from, to])
        from = to = place
      }
      for (const line of lines) {
        // Mostly it follows the one before, as it did then.
        let place: number | undefined = to
        if (before[to] !== line) place = placesOf(line.storeId).get(lineKey(line))
        const isSame = place !== undefined && isTold(line, place)
        if (place !== to || !isSame) goOnAt(place ?? to)
        if (!isSame) {
          parts.push(line)
          goOnAt(to + 1)
        } else to++
      }
      goOnAt(0)
      return parts
    }
  }
}

const emptyBoard: OrdersSnapshot = {
  running: false,
  lookbackDays: 0,
  stores: [],
  orders: [],
  manualOnly: true,
}

function isSameState(one: OrdersSnapshot, other: OrdersSnapshot): boolean {
  const fields = new Map(Object.entries(one))
  const entries = Object.entries(other)
  return entries.length === fields.size && entries.every(([field, value]) => fields.get(field) === value)
}
