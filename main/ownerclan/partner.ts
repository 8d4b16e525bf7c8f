import { isRecord } from '../../shared/base/checks'
import { messageOf } from '../base/errors'
import { classifyError, classifyHttpStatus } from '../diagnostics/classify'
import { diag } from '../diagnostics/diag'
import { OcRequestError } from './request-error'

type Outcome = { state: 'ok' | 'failed' } | { state: 'rejected'; reason: string }

interface PartnerDeps {
  /** Asks the backend, which holds our partner's key. */
  register: (storeId: string) => Promise<{ status: string }>
}

/**
 * Gets the seller's accounts registered under our partner: without that they may log in to the supplier, but not read
 * items. Each account is registered once in a run; only a passing failure is tried again.
 */
export class OwnerclanPartner {
  readonly #asked = new Map<string, { task: Promise<Outcome>; settled: boolean }>()

  constructor(private readonly deps: PartnerDeps) {}

  /** Does not wait, and never fails. */
  readonly registerAfterVerified = (storeId: string, userName: string) => {
    void this.ensure(storeId, userName)
  }

  /** `fresh`: the registration ended after this call, so what was refused before may work now. */
  async ensure(storeId: string, userName: string): Promise<{ outcome: Outcome; fresh: boolean }> {
    const key = JSON.stringify([storeId, userName.trim()])
    const known = this.#asked.get(key)
    if (known !== undefined) {
      const fresh = !known.settled
      return { outcome: await known.task, fresh }
    }
    const entry = { task: this.#register(storeId), settled: false }
    this.#asked.set(key, entry)
    const outcome = await entry.task
    entry.settled = true
    if (outcome.state === 'failed') this.#asked.delete(key)
    return { outcome, fresh: true }
  }

  /** Reads items, and once more after the account was registered. */
  async lookup<Result>(storeId: string, userName: string, run: () => Promise<Result>): Promise<Result> {
    try {
      return await run()
    } catch (error) {
      if (!(error instanceof OcRequestError) || !error.accessDenied) throw error
      const { outcome, fresh } = await this.ensure(storeId, userName)
      if (outcome.state === 'rejected') {
        throw new OcRequestError(`오너클랜이 코벨라 파트너 등록을 거절했습니다: ${outcome.reason}`, {
          cls: 'business',
          definitelyRejected: true,
          accessDenied: true,
          cause: error,
        })
      }
      if (outcome.state === 'ok' && fresh) return run()
      throw error
    }
  }

  async #register(storeId: string): Promise<Outcome> {
    const entry = { area: 'ownerclan', operation: 'item', storeId } as const
    try {
      const { status } = await this.deps.register(storeId)
      const message = `오너클랜 파트너 등록 확인: ${status}`
      diag.log({ ...entry, level: 'info', code: 'OC_PARTNER_REGISTERED', message })
      return { state: 'ok' }
    } catch (error) {
      const { status, code } = isRecord(error) ? error : {}
      const answered = typeof status === 'number' && typeof code === 'string'
      const rejected = status === 502 && code === 'OWNERCLAN_PARTNER_REJECTED'
      // The reason stays out of the log: it may name the account.
      diag.log({
        ...entry,
        level: 'warn',
        code: 'OC_PARTNER_REGISTER_FAILED',
        message: `오너클랜 파트너 등록 실패: ${answered ? `${status} ${code}` : 'unknown'}`,
        cls: rejected
          ? 'business'
          : answered && status !== 0
            ? classifyHttpStatus(status)
            : classifyError(error),
      })
      return rejected ? { state: 'rejected', reason: messageOf(error) } : { state: 'failed' }
    }
  }
}
