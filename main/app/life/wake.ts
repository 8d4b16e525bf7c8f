import type { PowerService } from '../../../platform/shell'
import type { SettingsSyncEngine } from '../../account/settings-sync'
import { Cleanup } from '../../base/cleanup'
import type { Clock } from '../../base/clock'
import { reportStray } from '../../base/errors'
import type { DiagConnectivity } from '../../diagnostics/logger'
import { diag } from '../../diagnostics/diag'
import { WakeRecovery } from '../../market/connection-recovery'
import { delayIn, rearmIntervalsAfterWake, spreadStart } from '../../market/jitter'
import type { LoginContinue } from '../../market/login/login-continue'
import { WAKE_DELAY } from '../../market/market-limits'
import type { OrderCollector } from '../../orders/collector'
import type { InquiryCollecting, Services } from '../services'

interface WakeDeps {
  clock: Clock
  power: Pick<PowerService, 'on'>
  online: () => boolean
  signedIn: () => boolean
  lease: { heartbeat(): Promise<unknown>; snapshot(): { isOwner: boolean } }
  orders: Pick<OrderCollector, 'refreshOrdersAfterWake'>
  inquiries: Pick<InquiryCollecting, 'refreshInquiriesAfterWake'>
  services: Services
  settingsSync: Pick<SettingsSyncEngine, 'triggerSync'>
  loginContinue: Pick<LoginContinue, 'check'>
  /** What was found out about logins while the network was coming back. */
  forgetLoginChecks: () => void
}

/**
 * Brings the application back after the computer slept: what came due meanwhile is spread out anew, and once the network
 * is there everything connects again.
 */
export class Wake implements DiagConnectivity {
  readonly isOnline: () => boolean
  readonly #cleanup = new Cleanup()
  readonly #recovery: WakeRecovery
  #resumedAt: number | undefined
  #cancelCheck = () => {}

  constructor(private readonly deps: WakeDeps) {
    const { clock, online, power } = deps
    this.isOnline = online
    this.#recovery = new WakeRecovery({ clock, online, reconnect: () => this.#reconnect() })
    this.#cleanup.add(
      power.on('suspend', () => log('power', 'SUSPEND', '컴퓨터가 잠자기에 들어감')),
      power.on('resume', () => this.#resume()),
      // Looks the same as a return from sleep, but no timer has missed its time.
      power.on('unlock', () => this.#returned()),
      () => this.#cancelCheck(),
    )
  }

  readonly lastResumeAt = (): number | undefined => this.#resumedAt

  stop() {
    this.#cleanup.run()
  }

  #resume() {
    const { signedIn, lease, orders, inquiries } = this.deps
    log('power', 'RESUME', '컴퓨터가 잠자기에서 깨어남')
    rearmIntervalsAfterWake()
    // As it was before the sleep: the confirmation has run out, and the next answer corrects it.
    if (signedIn() && lease.snapshot().isOwner) {
      orders.refreshOrdersAfterWake(delayIn(WAKE_DELAY.orders))
      inquiries.refreshInquiriesAfterWake(delayIn(WAKE_DELAY.inquiries))
    }
    this.#returned()
  }

  #returned() {
    this.#resumedAt = this.deps.clock.now()
    this.#recovery.trigger().catch(reportStray)
  }

  #reconnect() {
    const { clock, signedIn, lease, services, settingsSync, loginContinue, forgetLoginChecks } = this.deps
    void lease.heartbeat()
    if (!signedIn()) return
    forgetLoginChecks()
    services.notificationInbox?.poll().catch(() => {})
    log('wake', 'SUCCESS', '깨어난 뒤 다시 연결')
    this.#cancelCheck()
    this.#cancelCheck = clock.after(spreadStart(), () => {
      if (signedIn()) loginContinue.check('wake').catch(() => {})
    })
    void settingsSync.triggerSync()
  }
}

const log = (operation: string, code: string, message: string) =>
  diag.log({ level: 'info', area: 'app', operation, code, message })
