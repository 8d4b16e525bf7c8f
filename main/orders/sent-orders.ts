import { isRecord } from '../../shared/base/checks'
import { DAY } from '../../shared/base/time'
import type { OrderLine } from '../../shared/orders/order-line'
import { lineKey } from '../../shared/orders/order-view'
import { LOOKBACK_DAYS } from '../../shared/orders/snapshot'
import {
  isMarketOrderAction,
  type MarketOrderAction,
  stillWaitsFor,
  type UnclearAction,
} from '../../shared/orders/unclear-action'
import type { Clock } from '../base/clock'
import { readState, writeState } from '../base/state-file'
import type { SentActions } from '../market/order-actions'

interface SentOrdersDeps {
  clock: Pick<Clock, 'now'>
  /** `sent-orders.json` in the data folder. */
  file: string
  /** The marks of some lines may be others now. */
  changed: () => void
}

/**
 * Remembers the lines that something was sent for until its result is known. When it never will be, because no answer
 * came or the application has ended meanwhile, the line is marked for the seller. If the file is lost, so are the marks.
 */
export class SentOrders implements SentActions {
  readonly #sent: Map<string, UnclearAction>
  /** Those that are being worked on. */
  readonly #open = new Set<string>()

  constructor(private readonly deps: SentOrdersDeps) {
    const reading = readState(deps.file, sentIn)
    // The marketplaces don't show us older orders.
    const oldest = deps.clock.now() - LOOKBACK_DAYS * DAY
    this.#sent = new Map(
      reading.state === 'read' ? [...reading.content].filter(([, { at }]) => at > oldest) : [],
    )
  }

  sending(storeId: string, action: MarketOrderAction, productOrderNos: readonly string[]) {
    const at = this.deps.clock.now()
    for (const key of keysOf(storeId, productOrderNos)) {
      this.#sent.set(key, { action, at })
      this.#open.add(key)
    }
    this.#write({ flush: true })
  }

  settled(storeId: string, productOrderNos: readonly string[]) {
    const keys = keysOf(storeId, productOrderNos).filter((key) => this.#sent.delete(key))
    for (const key of keys) this.#open.delete(key)
    if (keys.length > 0) this.#write()
  }

  unclear(storeId: string, productOrderNos: readonly string[]) {
    const keys = keysOf(storeId, productOrderNos).filter((key) => this.#open.delete(key))
    if (keys.length > 0) this.deps.changed()
  }

  /** Marks a line, unless it shows by now what became of the action. */
  readonly mark = (line: OrderLine) => {
    const key = lineKey(line)
    const sent = this.#open.has(key) ? undefined : this.#sent.get(key)
    line.unclearAction = sent !== undefined && stillWaitsFor(sent.action, line) ? sent : undefined
  }

  #write(options = {}) {
    try {
      writeState(this.deps.file, Object.fromEntries(this.#sent), options)
    } catch {
      // Only a crash would miss it: the marks themselves are in memory, and the marketplace knows its orders.
    }
  }
}

const keysOf = (storeId: string, productOrderNos: readonly string[]) =>
  productOrderNos.map((productOrderNo) => lineKey({ storeId, productOrderNo }))

function sentIn(json: unknown): Map<string, UnclearAction> {
  const sent = new Map<string, UnclearAction>()
  for (const [key, entry] of isRecord(json) ? Object.entries(json) : []) {
    if (!isRecord(entry) || !isMarketOrderAction(entry.action) || typeof entry.at !== 'number') continue
    sent.set(key, { action: entry.action, at: entry.at })
  }
  return sent
}
