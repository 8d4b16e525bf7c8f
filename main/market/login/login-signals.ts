import { Emitter } from '../../base/events'

/**
 * Signals that a login window has opened, closed, or begun to wait for a person. Listeners read the windows' state
 * again, which sends no request to a marketplace.
 */
const signals = new Emitter()

export const onLoginSignal = signals.on

export const loginSignalChanged = () => signals.emit()
