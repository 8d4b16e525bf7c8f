import type { RoomHandlers } from '../room-handlers'

/** What the page learns of rooms that are not built: there is no work on products. */
export function emptyAnswers() {
  return {
    handlers: {
      productRegistration: { get: () => undefined },
    } satisfies RoomHandlers,
  }
}
