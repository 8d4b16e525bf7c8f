import { MINUTE } from '../../../shared/base/time'
import { rmSync } from 'node:fs'
import type { Clock } from '../../base/clock'
import { readState, writeState } from '../../base/state-file'

/** An update that takes longer is no restart that nobody noticed. */
const VALID_MS = 15 * MINUTE

/** An update restarts the application while nobody looks: its window then stays hidden, as it was. */
export class HiddenRelaunch {
  /** `file`: `relaunch-hidden` in the data folder. */
  constructor(
    private readonly deps: { file: string; clock: Pick<Clock, 'now'>; windowVisible: () => boolean },
  ) {}

  /** Right before such a restart. */
  readonly markHiddenRelaunch = () => {
    if (this.deps.windowVisible()) return
    try {
      writeState(this.deps.file, this.deps.clock.now())
    } catch {
      // The window shows then.
    }
  }

  /** Whether this start is one; asked once. */
  readonly consumeHiddenRelaunch = (): boolean => {
    const { file, clock } = this.deps
    const reading = readState(file, Number)
    try {
      rmSync(file, { force: true })
    } catch {
      // It is too old by the next start.
    }
    return reading.state === 'read' && clock.now() - reading.content < VALID_MS
  }
}
