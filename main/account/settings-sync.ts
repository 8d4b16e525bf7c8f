import { isRecord } from '../../shared/base/checks'
import {
  applySharedPatch,
  mergePatches,
  pickShared,
  readSharedPatch,
  type SharedSettingsDocument,
  type SharedSettingsPatch,
} from '../../shared/account/app-settings-sync'
import { MINUTE } from '../../shared/base/time'
import type { Clock } from '../base/clock'
import { codeOf, messageOf, reportStray } from '../base/errors'
import type { Unsubscribe } from '../base/events'
import { type KeptState, keepState } from '../base/state-file'
import { diag } from '../diagnostics/diag'
import type { KovelaApi } from './kovela-api'
import type { SettingsStore } from './settings'

export interface SettingsSyncDeps {
  api: Pick<KovelaApi, 'getAppSettings' | 'patchAppSettings' | 'seedAppSettings'>
  settings: Pick<SettingsStore, 'getSettings' | 'applyRemoteShared' | 'resetShared' | 'lost' | 'unread'>
  /** Whether this computer may do automatic work now. */
  automationOwner: () => boolean
  /** `settings-sync.json` in the data folder. */
  file: string
  clock: Clock
}

export interface SettingsSyncState {
  /** The account whose settings this computer has, also after a sign-out. */
  userId?: string
  /** The version of the backend's document that was applied last; 0 when it must be read again. */
  version: number
  /** Changes made here that the backend has not accepted yet. */
  pending?: SharedSettingsPatch
}

const PERIOD_MS = MINUTE

/**
 * Keeps the shared settings in step with the account's other computers. The backend's document is the base; changes
 * made here are applied on top until the backend has accepted them. The first document comes from the computer that
 * does the automatic work, so that old settings of another one do not replace it.
 */
export class SettingsSyncEngine {
  #state: SettingsSyncState = { version: 0 }
  readonly #kept: KeptState
  /** The account that is signed in. */
  #account: string | undefined
  #running: Promise<void> | undefined
  #again = false
  #stopTimer: Unsubscribe = () => {}

  constructor(private readonly deps: SettingsSyncDeps) {
    this.#kept = keepState({
      ...deps,
      parse: stateIn,
      take: (saved) => {
        const { pending } = this.#state
        this.#state = { ...saved, ...(pending && { pending: mergePatches(saved.pending, pending) }) }
      },
      content: () => this.#state,
      write: { mode: 0o666 },
    })
    // The settings file was lost. With the old version number the backend's values would not be applied again.
    if (deps.settings.lost && this.#state.version > 0) this.#remember({ version: 0 })
  }

  readonly snapshot = (): SettingsSyncState => ({ ...this.#state })

  /**
   * Syncs with this account from now on. Resolves after the first exchange, whether it succeeded or not. The renewal of
   * a session must not wait for this, because the exchange itself may be waiting for the renewal.
   */
  async start(userId: string): Promise<void> {
    this.#account = userId
    this.#stopTimer()
    this.#stopTimer = this.deps.clock.every(PERIOD_MS, () => void this.triggerSync(), { background: true })
    try {
      this.#leaveLastAccount(userId)
    } catch {
      // The settings cannot be saved now. Each exchange tries it again first and logs a failure.
    }
    await this.triggerSync()
  }

  readonly stop = () => {
    this.#stopTimer()
    this.#account = undefined
  }

  /** Call it with every change of a shared setting on this computer. */
  readonly onLocalChange = (change: SharedSettingsPatch) => {
    const { settings } = this.deps
    if (this.#account !== undefined && this.#account !== this.#state.userId) {
      // The settings are still those of the last account, because they could not be saved. Keep only the change itself.
      this.#leaveLastAccount(this.#account)
      settings.applyRemoteShared(applySharedPatch(pickShared(settings.getSettings()), change))
    }
    this.#remember({ pending: mergePatches(this.#state.pending, change) })
    void this.triggerSync()
  }

  /** Syncs now, or once more after the exchange that is under way. Never rejects. */
  readonly triggerSync = (): Promise<void> => {
    if (this.#running === undefined) this.#running = this.#run()
    else this.#again = true
    return this.#running
  }

  async #run() {
    // The settings store may be calling us in the middle of a change, which must end first.
    await Promise.resolve()
    do {
      this.#again = false
      // oxlint-disable-next-line no-await-in-loop -- one exchange at a time
      await this.#exchange().catch((error) => this.#failed(error))
    } while (this.#again)
    this.#running = undefined
  }

  async #exchange(): Promise<void> {
    // Settings that could not be read yet are defaults, and not the account's.
    if (this.#account === undefined || this.deps.settings.unread || this.#kept.unread) return
    this.#leaveLastAccount(this.#account)
    const { pending, version } = this.#state
    if (pending !== undefined && version > 0) {
      await this.#push(pending)
      return
    }
    const document = await this.#answer(this.deps.api.getAppSettings())
    if (document.version > 0 && isRecord(document.settings)) await this.#follow(document)
    else await this.#seed()
  }

  /** Throws when the settings cannot be saved. They are still those of the last account then. */
  #leaveLastAccount(userId: string) {
    if (this.#state.userId === userId || this.#kept.unread) return
    if (this.#state.userId !== undefined) {
      this.deps.settings.resetShared()
      this.#state = { version: 0 }
    }
    this.#remember({ userId })
  }

  async #follow(document: SharedSettingsDocument) {
    const { pending, version } = this.#state
    if (pending !== undefined) await this.#push(pending)
    else if (document.version !== version) this.#adopt(document)
  }

  async #seed() {
    if (this.#state.version > 0) this.#remember({ version: 0 })
    if (!this.deps.automationOwner()) return
    const sent = this.#state.pending
    const settings = pickShared(this.deps.settings.getSettings())
    const { seeded, document } = await this.#answer(this.deps.api.seedAppSettings(settings))
    if (seeded) {
      this.#accepted(sent)
      this.#adopt(document)
    } else await this.#follow(document)
  }

  async #push(sent: SharedSettingsPatch) {
    try {
      const document = await this.#answer(this.deps.api.patchAppSettings(sent))
      this.#accepted(sent)
      this.#adopt(document)
    } catch (error) {
      if (codeOf(error) === REFUSED) {
        // The backend would refuse it again, so drop the change and apply the backend's values.
        this.#remember({ version: 0, pending: undefined })
        this.#again = true
      }
      throw error
    }
  }

  /** A change made during the request has replaced `pending` by a new patch, which must still be sent. */
  #accepted(sent: SharedSettingsPatch | undefined) {
    if (this.#state.pending === sent) this.#state.pending = undefined
  }

  /** Saves the version last, so that values that could not be saved are fetched again. */
  #adopt({ version, settings }: SharedSettingsDocument) {
    const { pending } = this.#state
    if (settings)
      this.deps.settings.applyRemoteShared(pending ? applySharedPatch(settings, pending) : settings)
    this.#remember({ version })
  }

  /** Rejects when the account has signed out meanwhile: its answer must not change the settings of the next one. */
  async #answer<Answer>(request: Promise<Answer>): Promise<Answer> {
    const account = this.#account
    const [outcome] = await Promise.allSettled([request])
    if (this.#account !== account) throw new AccountLeftError()
    if (outcome.status === 'rejected') throw outcome.reason
    return outcome.value
  }

  #failed(error: unknown) {
    if (error instanceof AccountLeftError) return
    const code = codeOf(error)
    if (code === 'APP_SETTINGS_NOT_SEEDED') this.#remember({ version: 0 })
    else if (code === REFUSED) {
      report(REFUSED, messageOf(error, '서버가 거부한 설정 변경을 취소했습니다.'))
    } else if (!isBackendFailure(error)) report('SYNC_FAILED', '공유 설정을 이 PC에 반영하지 못했습니다.')
  }

  #remember(change: Partial<SettingsSyncState>) {
    this.#state = { ...this.#state, ...change }
    if (!this.#kept.trySave()) reportStray(new Error('설정 동기화 상태 저장 실패'))
  }
}

const REFUSED = 'APP_SETTINGS_INVALID'

class AccountLeftError extends Error {}

/** Not logged here, because the backend client has done so. The next exchange tries again. */
const isBackendFailure = (error: unknown) => error instanceof Error && 'status' in error

const report = (code: string, message: string) =>
  diag.log({ level: 'warn', area: 'app-settings', operation: 'sync', code, message })

function stateIn(json: unknown): SettingsSyncState {
  if (!isRecord(json)) return { version: 0 }
  const { userId, version, pending } = json
  return {
    ...(typeof userId === 'string' && { userId }),
    version: typeof version === 'number' && version >= 0 ? version : 0,
    pending: readSharedPatch(pending),
  }
}
