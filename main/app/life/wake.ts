import type { PowerService } from '../../../platform/shell'
import { Cleanup } from '../../base/cleanup'
import type { Clock } from '../../base/clock'
import { reportStray } from '../../base/errors'
import type { DiagConnectivity } from '../../diagnostics/logger'
import { diag } from '../../diagnostics/diag'
import { WakeRecovery } from '../../market/traffic/connection-recovery'
import type { SignedInLife } from './signed-in'

interface WakeDeps {
  clock: Clock
  power: Pick<PowerService, 'on'>
  online: () => boolean
  rearmIntervals: () => void
  /** Asks the backend who does the automatic work: the last answer is from before the sleep. */
  heartbeat: () => void
  life: Pick<SignedInLife, 'signedIn' | 'slept' | 'awake'>
}

/**
 * Brings the application back after the computer slept: timers that came due meanwhile get new times, and once the
 * network is there everything connects again.
 */
export class Wake implements DiagConnectivity {
  readonly isOnline: () => boolean
  readonly #cleanup = new Cleanup()
  readonly #recovery: WakeRecovery
  #resumedAt: number | undefined

  constructor(private readonly deps: WakeDeps) {
    const { clock, online, power } = deps
    this.isOnline = online
    this.#recovery = new WakeRecovery({ clock, online, reconnect: () => this.#reconnect() })
    this.#cleanup.add(
      power.on('suspend', () => log('power', 'SUSPEND', '컴퓨터가 잠자기에 들어감')),
      power.on('resume', () => this.#resume()),
      // Also after sleep, but no timer came due while the screen was merely locked.
      power.on('unlock', () => this.#returned()),
    )
  }

  readonly lastResumeAt = (): number | undefined => this.#resumedAt

  stop() {
    this.#cleanup.run()
  }

  #resume() {
    log('power', 'RESUME', '컴퓨터가 잠자기에서 깨어남')
    this.deps.rearmIntervals()
    this.deps.life.slept()
    this.#returned()
  }

  #returned() {
    this.#resumedAt = this.deps.clock.now()
    this.#recovery.trigger().catch(reportStray)
  }

  #reconnect() {
    const { heartbeat, life } = this.deps
    heartbeat()
    if (!life.signedIn()) return
    life.awake()
    log('wake', 'SUCCESS', '깨어난 뒤 다시 연결')
  }
}

const log = (operation: string, code: string, message: string) =>
  diag.log({ level: 'info', area: 'app', operation, code, message })
