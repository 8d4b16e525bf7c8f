import type { AppWindow } from '../../platform/shell'
import { eventChannel, type Events } from '../../shared/bridge-contract'

type PayloadOf<Payload> = [Payload] extends [void] ? [] : [payload: Payload]

/** Tells the page what happened, in the names it listens with: `emit('orders', 'onUpdated', snapshot)`. */
export type EmitToPage = <Space extends keyof Events, Name extends keyof Events[Space] & string>(
  space: Space,
  name: Name,
  ...payload: PayloadOf<Events[Space][Name]>
) => void

/** Events are lost while the main window is closed. Its page reads everything anew when it opens. */
export function emitToPage(mainWindow: () => AppWindow | undefined): EmitToPage {
  return (space, name, ...[payload]) => {
    const channel = eventChannel(space, name)
    const window = mainWindow()
    if (window !== undefined && !window.isDestroyed()) window.emit(channel, payload)
  }
}
