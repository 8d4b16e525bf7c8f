import { Emitter } from '../../base/events'

/**
 * Tells that what the login alerts show may have changed: a login window opened or closed, or waits for a person now.
 * Whoever listens reads the windows' state again; nothing is asked of a marketplace.
 */
const signals = new Emitter()

export const onLoginSignal = signals.on

export const loginSignalChanged = () => signals.emit()
