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
  type SharedSettingsPatch,
  withShared,
} from '../../shared/account/app-settings-sync'
import { describeAutoFillChanges } from '../../shared/products/fill'
import type { Clock } from '../base/clock'
import { Emitter, type Unsubscribe } from '../base/events'
import { readState, writeState } from '../base/state-file'
import { diag } from '../diagnostics/diag'

interface SettingsDeps {
  /** `settings.json` in the data folder. */
  file: string
  clock: Pick<Clock, 'now'>
}

/**
 * The settings of this computer: read once, served from memory, written whole with each change. Every answer is a copy
 * that its caller may change.
 */
export class SettingsStore {
  readonly #changed = new Emitter()
  readonly #sharedChanged = new Emitter<SharedSettingsPatch>()
  #current: AppSettings

  /** There was no file, or no usable one: the shared settings are defaults that nobody chose. */
  readonly lost: boolean

  constructor(private readonly deps: SettingsDeps) {
    const reading = readState(deps.file, settingsIn)
    const stored = reading.state === 'read' ? reading.content : undefined
    this.lost = stored === undefined
    this.#current = this.#normalizeStoredSettings(stored)
    if (settingsNeedMigration(stored)) this.#migrate()
  }

  readonly getSettings = (): AppSettings => structuredClone(this.#current)

  /** Throws with a text for the seller when the change is not valid or cannot be saved; nothing changes then. */
  readonly setSettings = (patch: unknown): AppSettings => {
    const before = this.#current
    this.#commit(this.#normalizeStoredSettings(applyAppSettingsPatch(before, patch)), '이 PC에서 바꿈')
    const change = sharedDiff(before, this.#current)
    if (change !== undefined) this.#sharedChanged.emit(change)
    return this.getSettings()
  }

  /** Takes what the backend holds over the shared settings. It is not sent back. */
  readonly applyRemoteShared = (shared: SharedSettings): AppSettings => {
    const next = this.#normalizeStoredSettings(withShared(this.#current, shared))
    this.#commit(next, '서버 동기화(다른 PC 또는 서버 값)로 바뀜')
    return this.getSettings()
  }

  /** Another account signs in: what the last one shared leaves this computer. */
  readonly resetShared = (): AppSettings => {
    this.#commit(this.#normalizeStoredSettings(pickLocalOnly(this.#current)), '다른 계정 로그인으로 초기화')
    return this.getSettings()
  }

  readonly onSettingsChanged = (listener: (settings: AppSettings) => void): Unsubscribe =>
    this.#changed.on(() => failingAs('설정 변경 알림 실패:', () => listener(this.getSettings())))

  /** Tells what the seller changed here and the account's other computers must learn. */
  readonly onSharedChange = (listener: (change: SharedSettingsPatch) => void): Unsubscribe =>
    this.#sharedChanged.on((change) => failingAs('공유 설정 변경 훅 알림 실패:', () => listener(change)))

  #normalizeStoredSettings(stored: unknown): AppSettings {
    return { ...FIRST_CHOICES, ...migrateAppSettings(stored, this.deps.clock.now()) }
  }

  #commit(next: AppSettings, source: string) {
    const before = this.#current
    this.#write(next)
    this.#current = next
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

  /** Writes an early file anew, so that the times it just got are the same after the next start. */
  #migrate() {
    try {
      this.#write(this.#current)
    } catch {
      // It stays as it is and is understood again at the next start.
    }
  }

  #write(settings: AppSettings) {
    try {
      // Like any file of the user's: it holds no secret.
      writeState(this.deps.file, settings, { mode: 0o666 })
    } catch (error) {
      throw new Error(UNSAVED, { cause: error })
    }
  }
}

const UNSAVED = '설정을 저장하지 못했습니다. 디스크 공간과 폴더 권한을 확인하세요.'

/** Present in the file and on the page from the start, unlike the other settings that nobody has made. */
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

/** The change is saved already: a listener that fails is only reported, and this says which one it was. */
function failingAs(what: string, work: () => void) {
  try {
    work()
  } catch (error) {
    throw new Error(what, { cause: error })
  }
}
