import { MINUTE } from '../../../shared/base/time'
import { rmSync } from 'node:fs'
import type { Clock } from '../../base/clock'
import { readState, writeState } from '../../base/state-file'

/** An older mark is ignored, because by then the person may be waiting for the window. */
const VALID_MS = 15 * MINUTE

/** Keeps the window hidden after an update has restarted the application while its window was hidden. */
export class HiddenRelaunch {
  /** `file`: `relaunch-hidden` in the data folder. */
  constructor(
    private readonly deps: { file: string; clock: Pick<Clock, 'now'>; windowVisible: () => boolean },
  ) {}

  /** Call it right before the restart. */
  readonly markHiddenRelaunch = () => {
    if (this.deps.windowVisible()) return
    try {
      writeState(this.deps.file, this.deps.clock.now())
    } catch {
      // The window is shown after the restart then.
    }
  }

  /** Whether this start follows such a restart. Forgets it, so only the first call tells. */
  readonly consumeHiddenRelaunch = (): boolean => {
    const { file, clock } = this.deps
    const reading = readState(file, Number)
    try {
      rmSync(file, { force: true })
    } catch {
      // A mark that stays is too old by the next start.
    }
    return reading.state === 'read' && clock.now() - reading.content < VALID_MS
  }
}
