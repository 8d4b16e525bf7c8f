import { randomUUID } from 'node:crypto'
import type {
  AutomationLeaseReply,
  AutomationLeaseSnapshot,
  AutomationStanding,
} from '../../shared/market/automation-lease'
import { MINUTE, SECOND } from '../../shared/base/time'
import type { Clock } from '../base/clock'
import { Emitter } from '../base/events'

/** How long one confirmation by the backend lets this computer do automatic work. */
const LEASE_LOCAL_VALID_MS = 90 * SECOND
const HEARTBEAT_INTERVAL_MS = MINUTE
/** Between two questions while somebody waits for the answer. */
const LEASE_RETRY_MS = 15 * SECOND

export interface AutomationLeaseDeps {
  clock: Clock
  /** What the account's other computers call this one. */
  label: string
  /** Only a plain no refuses a claim: without `owner` it is granted. */
  claim: (deviceId: string, label: string) => Promise<Partial<AutomationLeaseReply>>
  heartbeat: (deviceId: string, label: string) => Promise<AutomationLeaseReply>
  release: (deviceId: string) => Promise<unknown>
}

type Lease = Omit<AutomationLeaseSnapshot, 'owner'>

const NOTHING_KNOWN: Lease = {
  isOwner: false,
  ownerDeviceId: '',
  ownerLabel: '',
  heartbeatAt: 0,
  lastConfirmedAt: 0,
  vacant: false,
}

/**
 * Exactly one computer of an account does the automatic work, so that nothing is bought twice. The backend says which.
 * Where it has not said so for a while, none does.
 */
export class AutomationLeaseManager {
  /** Each run of the application is a device of its own. */
  readonly #deviceId = randomUUID()
  /** From sign-in to sign-out: answers to what was asked in an earlier one are dropped. */
  #term: AbortController | undefined
  #heartbeat: Promise<AutomationLeaseSnapshot> | undefined
  #lease = NOTHING_KNOWN
  readonly #changed = new Emitter<AutomationLeaseSnapshot>()
  /** After every answer, also one that has changed nothing. */
  readonly onChanged = this.#changed.on

  constructor(private readonly deps: AutomationLeaseDeps) {}

  /**
   * Whether this computer may do automatic work now: the question for all such work, before each step. It turns to false
   * by itself when the backend has not confirmed the lease for a while, although this computer may still hold it.
   */
  automationOwner(): boolean {
    const age = this.deps.clock.now() - this.#lease.lastConfirmedAt
    // A confirmation in the future is from before the clock was set back: nobody knows how old it is.
    return this.#term !== undefined && this.#lease.isOwner && age >= 0 && age < LEASE_LOCAL_VALID_MS
  }

  /** `automationOwner()` with the reason for a no, for work that waits or tells why it has stopped. */
  standing(): AutomationStanding {
    if (this.#term === undefined) return 'inactive'
    if (this.automationOwner()) return 'owner'
    const { isOwner, ownerDeviceId } = this.#lease
    const isOther = !isOwner && ownerDeviceId !== '' && ownerDeviceId !== this.#deviceId
    return isOther ? 'other' : 'unconfirmed'
  }

  /** For the page. `isOwner` tells who held the lease at the last answer, however old that is. */
  snapshot(): AutomationLeaseSnapshot {
    const isOwner = this.#lease.isOwner && this.#term !== undefined
    return { ...this.#lease, isOwner, owner: this.automationOwner() }
  }

  /** After a sign-in. Without `claim` the lease is only taken where nobody holds it. */
  async start({ claim = true }: { claim?: boolean } = {}): Promise<AutomationLeaseSnapshot> {
    if (this.#term === undefined) {
      const term = new AbortController()
      this.#term = term
      this.#lease = NOTHING_KNOWN
      const beat = () => void this.heartbeat()
      const stop = this.deps.clock.every(HEARTBEAT_INTERVAL_MS, beat, { background: true })
      term.signal.addEventListener('abort', stop)
    }
    if (claim) return this.claim()
    // The one that is under way may be the call that met the end of the session, and fails although it was renewed.
    if (this.#heartbeat) await this.#heartbeat
    return this.heartbeat()
  }

  /** Resolves when the lease is given back, or could not be. */
  async stop() {
    const held = this.#lease.isOwner
    this.#term?.abort()
    this.#term = undefined
    this.#heartbeat = undefined
    this.#set({ isOwner: false, lastConfirmedAt: 0 })
    if (held) await this.#release()
  }

  /** Takes the lease over, whoever holds it. Never rejects. */
  claim(): Promise<AutomationLeaseSnapshot> {
    const claim = async (deviceId: string, label: string) => {
      const { owner = true, ...reply } = await this.deps.claim(deviceId, label)
      return { ...reply, owner }
    }
    // After a failure nobody knows who holds it.
    const unknown = { isOwner: false, ownerDeviceId: '', ownerLabel: '', lastConfirmedAt: 0 }
    return this.#ask(claim, unknown)
  }

  /** Confirms the lease, or learns who holds it. Never rejects; all who ask at the same time share one request. */
  heartbeat(): Promise<AutomationLeaseSnapshot> {
    if (this.#term === undefined) return Promise.resolve(this.snapshot())
    if (this.#heartbeat) return this.#heartbeat
    const heartbeat = this.#ask(this.deps.heartbeat, {}).finally(() => {
      if (this.#heartbeat === heartbeat) this.#heartbeat = undefined
    })
    this.#heartbeat = heartbeat
    return heartbeat
  }

  /** Waits, for ever if need be, until it is known who does the automatic work. Never inside a slot lock. */
  async waitForOwner(): Promise<Exclude<AutomationStanding, 'unconfirmed'>> {
    for (;;) {
      const known = this.standing()
      if (known !== 'unconfirmed') return known
      // oxlint-disable-next-line no-await-in-loop
      await this.heartbeat()
      if (this.standing() === 'unconfirmed') {
        // oxlint-disable-next-line no-await-in-loop
        await this.deps.clock.sleep(LEASE_RETRY_MS, this.#term?.signal).catch(() => {})
      }
    }
  }

  /** Why automatic work has stopped. `work` is its name with its particle: "상품 등록을". */
  automationStopMessage(standing: AutomationStanding, work: string): string {
    if (standing === 'other') {
      const { ownerLabel } = this.#lease
      return `다른 PC${ownerLabel ? `(${ownerLabel})` : ''}가 자동 처리를 맡아 ${work} 중단했습니다.`
    }
    if (standing === 'unconfirmed') {
      return `서버와 연결되지 않아 자동 처리 담당을 확인하지 못해 ${work} 멈췄습니다.`
    }
    return `로그아웃·종료로 자동 처리가 꺼져 ${work} 중단했습니다.`
  }

  async #ask(
    call: AutomationLeaseDeps['heartbeat'],
    afterFailure: Partial<Lease>,
  ): Promise<AutomationLeaseSnapshot> {
    const term = this.#term
    // The confirmation counts from here: the answer may have waited while the computer slept.
    const asked = this.deps.clock.now()
    const reply = await call(this.#deviceId, this.deps.label).catch(() => undefined)
    if (term === undefined || term !== this.#term) {
      // Signed out since: the lease goes back, unless that would take it from whoever has signed in after that.
      if (reply?.owner && this.#term === undefined) void this.#release()
    } else {
      this.#set(reply ? this.#leaseOf(reply, asked) : afterFailure)
    }
    return this.snapshot()
  }

  #leaseOf(
    { owner, ownerDeviceId = '', ownerLabel = '', heartbeatAt }: AutomationLeaseReply,
    asked: number,
  ): Lease {
    return owner
      ? {
          isOwner: true,
          ownerDeviceId: ownerDeviceId || this.#deviceId,
          ownerLabel: ownerLabel || this.deps.label,
          heartbeatAt: heartbeatAt ?? asked,
          lastConfirmedAt: asked,
          vacant: false,
        }
      : {
          isOwner: false,
          ownerDeviceId,
          ownerLabel,
          heartbeatAt: heartbeatAt ?? 0,
          lastConfirmedAt: 0,
          vacant: ownerDeviceId === '',
        }
  }

  #set(change: Partial<Lease>) {
    this.#lease = { ...this.#lease, ...change }
    this.#changed.emit(this.snapshot())
  }

  async #release() {
    await this.deps.release(this.#deviceId).catch(() => {})
  }
}
