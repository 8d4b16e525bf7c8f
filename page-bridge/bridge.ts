import { type Call, channelOf, contract, type PageEvent } from '../shared/bridge-contract'

/** What the window gives this script to reach the main process. The page itself never gets hold of it. */
export interface Transport {
  /** Sends one request; arguments and answer travel as plain data. */
  call(channel: string, args: unknown[]): Promise<unknown>
  /** Every call adds a listener of its own; the answer removes exactly that one. */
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
    // Plain data has no word for "left out": at the end of the list it is said by leaving out.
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
