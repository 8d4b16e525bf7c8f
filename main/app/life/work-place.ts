import type { LocalNotice } from '../../../shared/notices/notice-record'
import { MINUTE } from '../../../shared/base/time'
import type { Clock } from '../../base/clock'
import type { Unsubscribe } from '../../base/events'
import type { AutomationLeaseManager } from '../../market/automation-lease'

/** A login that is renewed by itself comes back sooner. */
const PATIENCE_MS = 10 * MINUTE

interface WorkPlaceDeps {
  clock: Pick<Clock, 'now'>
  lease: Pick<AutomationLeaseManager, 'onChanged' | 'snapshot' | 'standing' | 'giveBack' | 'heartbeat'>
  /** Whether an account of a marketplace is logged in on this computer, as far as is known without asking. */
  hasLogin: () => boolean
  notice: (notices: LocalNotice[]) => void
}

/**
 * Keeps the automatic work away from a computer that is logged in to no store, because then orders would be collected
 * nowhere. The seller hears when the work leaves this computer.
 */
export class WorkPlace {
  /** This computer had the work when the backend last said so. */
  #hadWork = false
  #withoutLoginSince: number | undefined
  readonly #stop: Unsubscribe

  constructor(private readonly deps: WorkPlaceDeps) {
    this.#stop = deps.lease.onChanged(() => this.#followWork())
  }

  readonly stop = () => this.#stop()

  readonly signedOut = () => {
    this.#hadWork = false
    this.#withoutLoginSince = undefined
  }

  /** Call it every minute, and when a login has ended. */
  readonly look = async () => {
    const { clock, lease, hasLogin } = this.deps
    const now = clock.now()
    if (hasLogin()) {
      const isNew = this.#withoutLoginSince !== undefined
      this.#withoutLoginSince = undefined
      // Nobody may have the work, and this computer can do it now.
      if (isNew && !lease.snapshot().isOwner) await lease.heartbeat()
      return
    }
    // In case the clock was set back.
    this.#withoutLoginSince = Math.min(this.#withoutLoginSince ?? now, now)
    if (!lease.snapshot().isOwner || now - this.#withoutLoginSince < PATIENCE_MS) return
    this.#hadWork = false
    this.#tell(
      '이 PC에서 자동 처리를 멈췄습니다',
      '로그인된 스토어가 없습니다. 스토어에 로그인하면 주문 수집과 자동 처리를 다시 시작합니다.',
    )
    await lease.giveBack()
  }

  #followWork() {
    const { lease } = this.deps
    const { isOwner, ownerLabel } = lease.snapshot()
    if (isOwner) this.#hadWork = true
    if (!this.#hadWork || lease.standing() !== 'other') return
    this.#hadWork = false
    this.#tell(
      `자동 처리를 ${ownerLabel || '다른 PC'}에서 맡았습니다`,
      '이 PC는 이제 주문을 자동으로 수집하거나 처리하지 않습니다. 이 PC에서 계속하려면 화면 위의 ‘이 PC에서 처리’를 누르세요.',
    )
  }

  #tell(title: string, body: string) {
    const createdAt = this.deps.clock.now()
    const notificationId = `automation-place:${createdAt}`
    this.deps.notice([{ notificationId, createdAt, handler: 'human', type: 'automation-place', title, body }])
  }
}
