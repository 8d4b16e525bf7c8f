import { type ArgumentCheck, type Call, listOf, text } from '../../bridge-contract/define'
import type { MarketplaceType } from '../../market/marketplace'
import type { OrderLine } from '../order-line'
import type { LineReason } from './action-results'

/** What is done with orders on their marketplace. */
export interface MarketAction {
  /** For buttons and messages: "발주확인". */
  name: string
  /** Which marketplaces have it. The board doesn't offer it for orders of the others. */
  markets: Readonly<Record<MarketplaceType, boolean>>
  /** Whether the line, as it was read, still waits for it. Otherwise it is clear what became of it. */
  awaits: (line: OrderLine) => boolean
}

/** An action that needs to be told nothing but the lines. */
export interface LineAction extends MarketAction {
  /** The name of its call: `kovela.actions[method](storeId, productOrderNos)`. */
  method: string
  call: Call & { ownResult: true }
  /** What its result calls the lines that have got it. */
  done: string
  /** Why it must not be sent for this line. */
  refusal: (line: OrderLine) => string | undefined
  /** Whether the line, read again, shows that it has taken effect. */
  isDone: (line: OrderLine) => boolean
  /** What a seller should know who does it with all ticked orders at once. Without it that is not offered. */
  caution?: string
}

/** Calls that take lines of one store. */
export type Lines<Result = unknown> = (storeId: string, productOrderNos: string[]) => Result
export const lines: [ArgumentCheck<string>, ArgumentCheck<string[]>] = [text, listOf(text)]

/** What became of the lines that have not got it. */
export interface OtherLines {
  /** Refused, or certainly not sent. */
  failed: LineReason[]
  /** Sent, or perhaps sent, but not seen afterwards. Never sent again by itself. */
  uncertain?: LineReason[]
  /** Never sent. */
  skipped: LineReason[]
}
