import type { Call } from '../../bridge-contract/define'
import { cancelApproval } from './cancellation'
import { confirmation } from './confirmation'
import { dispatch } from './dispatch'

/**
 * All that is done with orders on their marketplace. The bridge, the handlers, the marks on the board and its buttons for
 * ticked orders are made from this list. The names stand in files.
 */
export const marketActions = { confirm: confirmation, dispatch, cancel: cancelApproval }

type Actions = typeof marketActions

export type MarketOrderAction = keyof Actions

/** Those that need to be told nothing but the lines. */
export type LineActionId = {
  [Id in MarketOrderAction]: Actions[Id] extends { method: string } ? Id : never
}[MarketOrderAction]

/** By the names of their methods. */
export type LineCalls = { [Id in LineActionId as Actions[Id]['method']]: Actions[Id]['call'] }

/** What their calls return, by the names of these. */
export type LineResults = {
  [Id in LineActionId as Actions[Id]['method']]: Actions[Id]['call'] extends Call<
    (...args: never[]) => infer Result
  >
    ? Result
    : never
}

export const isMarketAction = (value: unknown): value is MarketOrderAction =>
  typeof value === 'string' && Object.hasOwn(marketActions, value)

export const isLineAction = (value: unknown): value is LineActionId =>
  isMarketAction(value) && 'method' in marketActions[value]

/** Makes something for each of them, under the name of its call. */
export const byMethod = <Made extends Record<keyof LineResults, unknown>>(
  make: (id: LineActionId) => Made[keyof LineResults],
): Made =>
  // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- it has all methods
  Object.fromEntries(
    Object.keys(marketActions)
      .filter(isLineAction)
      .map((id) => [marketActions[id].method, make(id)]),
  ) as Made

/** An action that was sent to the marketplace, and of which nobody has seen whether it arrived. */
export interface UnclearAction {
  action: MarketOrderAction
  at: number
}
