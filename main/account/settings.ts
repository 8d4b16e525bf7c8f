import {
  applyAppSettingsPatch,
  migrateAppSettings,
  settingsNeedMigration,
} from '../../shared/account/app-settings'
import { isRecord } from '../../shared/base/checks'
import type { AppSettings } from '../../shared/account/settings-record'
import {
  pickLocalOnly,
  sharedDiff,
  type SharedSettings,
  withShared,
} from '../../shared/account/app-settings-sync'
import type { UnsentChanges } from '../../shared/account/settings-merge'
import { describeAutoFillChanges } from '../../shared/products/keeping/fill'
import type { Clock } from '../base/clock'
import { Emitter, type Unsubscribe } from '../base/events'
import { type KeptState, keepState } from '../base/state-file'
import { diag } from '../diagnostics/diag'

interface SettingsDeps {
  /** `settings.json` in the data folder. */
  file: string
  clock: Pick<Clock, 'now' | 'after'>
}

/**
 * The settings of this computer: read once, served from memory, written whole with each change. Callers get copies that
 * they may change.
 */
export class SettingsStore {
  readonly #changed = new Emitter()
  readonly #sharedChanged = new Emitter<UnsentChanges>()
  readonly #kept: KeptState
  #current: AppSettings
  #text: { of?: AppSettings; json: string } = { json: '' }
  #found = false

  constructor(private readonly deps: SettingsDeps) {
    this.#current = this.#normalizeStoredSettings(undefined)
    let old = false
    this.#kept = keepState({
      ...deps,
      parse: settingsIn,
      take: (stored) => {
        this.#found = true
        this.#current = this.#normalizeStoredSettings(stored)
        old = settingsNeedMigration(stored)
        this.#changed.emit()
      },
      content: () => this.#current,
      // Readable like any other file, because it holds no secret. After a power failure nothing may be on that was off.
      write: { mode: 0o666, flush: true },
    })
    // A file without times is saved at once, so that those that were filled in stay the same.
    if (old) this.#kept.trySave()
  }

  /** There was no usable file, so the shared settings are defaults and must not overwrite those of the backend. */
  get lost(): boolean {
    return !this.#found && !this.unread
  }

  /** The settings are defaults until the file can be read, and cannot be changed. */
  get unread(): boolean {
    return this.#kept.unread
  }

  /** The same to look something up: it must be neither kept nor changed. Automations ask for each of thousands of lines. */
  readonly look = (): Readonly<AppSettings> => this.#current

  readonly getSettings = (): AppSettings => {
    // Everybody asks all the time, and parsing takes half as long as cloning.
    if (this.#text.of !== this.#current)
      this.#text = { of: this.#current, json: JSON.stringify(this.#current) }
    return JSON.parse(this.#text.json)
  }

  /** Throws, with a message for the seller, when the change is invalid or cannot be saved. Nothing changes then. */
  readonly setSettings = (patch: unknown): AppSettings => {
    const before = this.#current
    this.#commit(this.#normalizeStoredSettings(applyAppSettingsPatch(before, patch)), '이 PC에서 바꿈')
    const pending = sharedDiff(before, this.#current)
    if (pending !== undefined) {
      this.#sharedChanged.emit({ pending, base: sharedDiff(this.#current, before) })
    }
    return this.getSettings()
  }

  /** Replaces the shared settings by those of the backend, without sending them back as a change. */
  readonly applyRemoteShared = (shared: SharedSettings): AppSettings => {
    const next = this.#normalizeStoredSettings(withShared(this.#current, shared))
    this.#commit(next, '서버 동기화(다른 PC 또는 서버 값)로 바뀜')
    return this.getSettings()
  }

  /** Resets the shared settings to the defaults, because another account signs in. */
  readonly resetShared = (): AppSettings => {
    this.#commit(this.#normalizeStoredSettings(pickLocalOnly(this.#current)), '다른 계정 로그인으로 초기화')
    return this.getSettings()
  }

  readonly onSettingsChanged = (listener: (settings: AppSettings) => void): Unsubscribe =>
    this.#changed.on(() => failingAs('설정 변경 알림 실패:', () => listener(this.getSettings())))

  /** Called with each change that the seller makes here and that the account's other computers need. */
  readonly onSharedChange = (listener: (change: UnsentChanges) => void): Unsubscribe =>
    this.#sharedChanged.on((change) => failingAs('공유 설정 변경 훅 알림 실패:', () => listener(change)))

  #normalizeStoredSettings(stored: unknown): AppSettings {
    return { ...FIRST_CHOICES, ...migrateAppSettings(stored, this.deps.clock.now()) }
  }

  #commit(next: AppSettings, source: string) {
    const before = this.#current
    this.#current = next
    try {
      this.#kept.save()
    } catch (error) {
      this.#current = before
      throw new Error(UNSAVED, { cause: error })
    }
    this.#changed.emit()
    for (const { storeId, message } of describeAutoFillChanges(before, next)) {
      diag.log({
        level: 'info',
        area: 'app-settings',
        operation: 'auto-fill',
        code: 'AUTO_FILL_SETTING_CHANGED',
        storeId,
        message: `${message} — ${source}`,
      })
    }
  }
}

const UNSAVED = '설정을 저장하지 못했습니다. 디스크 공간과 폴더 권한을 확인하세요.'

/** These have a value in the file and on the page even if nobody has set them. */
const FIRST_CHOICES = {
  autoFillStores: {},
  autoRotateStores: {},
  tossTemplates: {},
  naverAddresses: {},
  st11Delivery: {},
}

function settingsIn(json: unknown): Record<string, unknown> {
  if (isRecord(json)) return json
  throw new Error('These are no settings')
}

/** Says in a listener's error which one failed. The emitter only reports it, because the change is saved already. */
function failingAs(what: string, work: () => void) {
  try {
    work()
  } catch (error) {
    throw new Error(what, { cause: error })
  }
}
