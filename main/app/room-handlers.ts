import type { Handlers } from '../../shared/bridge-contract'

/** The calls of the page that one room handles. */
export type RoomHandlers = { [Space in keyof Handlers]?: Partial<Handlers[Space]> }

type Together<Each> = (Each extends unknown ? (each: Each) => void : never) extends (all: infer All) => void
  ? All
  : never

/**
 * The handlers of all rooms as one record. Where the contract has a call that no room handles, the type check says so.
 * Throws when two rooms handle the same call, because one of them would never be asked.
 */
export function handlersOf<Rooms extends { handlers: RoomHandlers }[]>(
  ...rooms: Rooms
): Together<Rooms[number]['handlers']> {
  const all: Record<string, Record<string, unknown>> = {}
  for (const { handlers } of rooms) {
    for (const [space, calls] of Object.entries(handlers)) {
      const present = (all[space] ??= {})
      const twice = Object.keys(calls).find((name) => name in present)
      if (twice !== undefined) throw new Error(`Two rooms handle ${space}.${twice}`)
      Object.assign(present, calls)
    }
  }
  // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- it holds the calls of all rooms
  return all as Together<Rooms[number]['handlers']>
}
