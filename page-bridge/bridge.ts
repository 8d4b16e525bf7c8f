import { type Call, channelOf, contract, type PageEvent } from '../shared/bridge-contract'

/** How this script reaches the main process. The page's own scripts have no access to it. */
export interface Transport {
  /** Sends one request. Arguments and result are copied as JSON. */
  call(channel: string, args: unknown[]): Promise<unknown>
  /** Returns a function that removes this listener only, even when the same function was added twice. */
  listen(channel: string, listener: (payload?: unknown) => void): () => void
}

/** Gives the page its `kovela` object. Runs before the page's own scripts. */
export function expose(transport: Transport, platform: string) {
  const spaces = Object.entries(contract).map(([space, entries]) => [
    space,
    frozen(
      Object.entries<Call | PageEvent>(entries).map(([name, entry]) => [
        name,
        entry.kind === 'call'
          ? request(transport, channelOf(space, name, entry))
          : subscription(transport, entry),
      ]),
    ),
  ])
  const kovela = frozen([['platform', platform], ...spaces])
  Object.defineProperty(globalThis, 'kovela', { value: kovela, enumerable: true })
}

const frozen = (entries: unknown[][]) => Object.freeze(Object.fromEntries(entries))

function request(transport: Transport, channel: string) {
  return (...args: unknown[]) => {
    // JSON would turn undefined into null, so arguments that were left out at the end are not sent.
    const length = args.findLastIndex((argument) => argument !== undefined) + 1
    return transport.call(channel, args.slice(0, length))
  }
}

function subscription(transport: Transport, { channel, only }: PageEvent) {
  return (listener: (...payload: unknown[]) => void) =>
    transport.listen(channel, (payload) => {
      if (only !== undefined && !only(payload)) return
      if (payload === undefined) listener()
      else listener(payload)
    })
}
