import { DEFAULT_INQUIRY_REPLIES } from '../inquiries/quick-replies'
import { normalizeFillStores } from '../products/keeping/fill'
import { normalizeRotateStores } from '../products/keeping/rotate'
import { normalizeNaverAddresses, normalizeSt11Delivery, normalizeTossTemplates } from './center-setup'
import { isIntegerBetween, isRecord, recordOf } from '../base/checks'
import { readPerStore } from '../stores/per-store'
import type { AppSettings, AutoOrderSetting, NotifyLevel, PerStore } from './settings-record'

export const DEFAULT_APP_SETTINGS: Readonly<AppSettings> = {
  theme: 'system',
  systemNotifications: true,
  centerCredentialAutoSave: true,
  closeToTray: true,
  autoContractReports: true,
  preventSleep: true,
  launchAtLogin: true,
  launchAtLoginAsked: false,
  autoInvoiceDefault: true,
  autoInvoiceStores: {},
  autoOrderStores: {},
  autoCancelDefault: true,
  autoCancelStores: {},
  autoLoginStores: {},
  orderAppNotify: 'all',
  orderKakaoNotify: 'important',
  inquiryAppNotify: 'all',
  inquiryKakaoNotify: 'all',
  inquiryQuickReplies: [...DEFAULT_INQUIRY_REPLIES],
}

/**
 * Makes complete and valid settings of anything that was saved or received. Invalid values become defaults. Stores whose
 * automatic ordering was saved without the time from which it counts get `now`, so that old orders are not all bought at
 * once.
 */
export function migrateAppSettings(value?: unknown, now = Date.now()): AppSettings {
  const stored = recordOf(value)
  const settings = { ...DEFAULT_APP_SETTINGS }
  for (const key of KEYS) {
    take(settings, key, DEFAULT_APP_SETTINGS[key], now)
    take(settings, key, stored[key], now)
  }
  // Files may have these two under other names.
  if (typeof stored.autoInvoiceDefault !== 'boolean' && stored.autoInvoiceFromOwnerclan === false)
    settings.autoInvoiceDefault = false
  if (!isNotifyLevel(stored.orderAppNotify) && stored.notify === false) settings.orderAppNotify = 'off'
  return settings
}

/** Whether saved settings lack those times or have other names, and must be saved again in the usual form. */
export function settingsNeedMigration(stored: unknown): boolean {
  if (!isRecord(stored)) return false
  if ('notify' in stored || 'autoInvoiceFromOwnerclan' in stored) return true
  const { autoOrderStores } = stored
  return (
    isRecord(autoOrderStores) &&
    Object.values(autoOrderStores).some((entry) => isRecord(entry) && typeof entry.enabledAt !== 'number')
  )
}

/** The settings after a change by the page. Throws, with a message for the seller, when the change is invalid. */
export function applyAppSettingsPatch(current: AppSettings, patch: unknown): AppSettings {
  if (!isRecord(patch)) throw new Error(MALFORMED)
  const next = migrateAppSettings(current)
  for (const key of KEYS) {
    const value = patch[key]
    if (value === undefined) continue
    const setting = SETTINGS[key]
    if (!setting.accepts(value)) throw new Error(setting.refusal)
    take(next, key, value)
  }
  return next
}

const isNotifyLevel = (value: unknown): value is NotifyLevel =>
  value === 'all' || value === 'important' || value === 'off'

function take(settings: AppSettings, key: keyof AppSettings, value: unknown, now = Date.now()) {
  const valid = value === undefined ? undefined : SETTINGS[key].read(value, now)
  if (valid !== undefined) Object.assign(settings, { [key]: valid })
}

interface Setting<Value> {
  /** Returns a copy of the valid part of a saved or received value. */
  read(value: unknown, now: number): Value | undefined
  /** Whether the page may set this value. */
  accepts(value: unknown): boolean
  refusal: string
}

const whole = <Value>(fits: (value: unknown) => value is Value, refusal: string): Setting<Value> => ({
  read: (value) => (fits(value) ? value : undefined),
  accepts: fits,
  refusal,
})

/** Invalid entries of a saved map are left out, but a change with one is refused. */
const flagPerStore = (refusal: string): Setting<PerStore<boolean>> => ({
  read: (value) => readPerStore(value, (entry) => (isFlag(entry) ? entry : undefined)),
  accepts: (value) => isRecord(value) && Object.values(value).every(isFlag),
  refusal,
})

/** Invalid entries are left out, also from a change. */
const lenient = <Entry>(normalize: (value: unknown) => PerStore<Entry>): Setting<PerStore<Entry>> => ({
  read: normalize,
  accepts: () => true,
  refusal: MALFORMED,
})

const isTheme = (value: unknown): value is AppSettings['theme'] =>
  value === 'system' || value === 'light' || value === 'dark'

const isFlag = (value: unknown): value is boolean => typeof value === 'boolean'

const isPort = (value: unknown): value is number => isIntegerBetween(value, 1024, 65_535)

const isTime = (value: unknown): value is number => Number.isFinite(value) && Number(value) >= 0

export const isMargin = (value: unknown): value is number => isIntegerBetween(value, 0, 100)

export const isAutoOrderSetting = (value: unknown): value is AutoOrderSetting =>
  isRecord(value) && isFlag(value.enabled) && isMargin(value.minMarginRate) && isTime(value.enabledAt)

const isReply = (value: unknown): value is string =>
  typeof value === 'string' && value.trim() !== '' && value.length <= 1000

export const MOST_REPLIES = 50
const isReplies = (value: unknown): value is string[] =>
  Array.isArray(value) && value.length <= MOST_REPLIES && value.every(isReply)

const MALFORMED = '설정 형식이 올바르지 않습니다.'
const MALFORMED_LEVEL = '알림 설정 형식이 올바르지 않습니다.'

const flag = whole(isFlag, MALFORMED)
const level = whole(isNotifyLevel, MALFORMED_LEVEL)

/** In the order in which a change is checked: the seller sees the first error only. */
const SETTINGS: { [Key in keyof AppSettings]-?: Setting<NonNullable<AppSettings[Key]>> } = {
  theme: whole(isTheme, '테마 형식이 올바르지 않습니다.'),
  systemNotifications: flag,
  centerCredentialAutoSave: flag,
  closeToTray: flag,
  autoContractReports: flag,
  autoInvoiceDefault: flag,
  autoCancelDefault: flag,
  preventSleep: flag,
  launchAtLogin: flag,
  launchAtLoginAsked: flag,
  orderAppNotify: level,
  orderKakaoNotify: level,
  inquiryAppNotify: level,
  inquiryKakaoNotify: level,
  autoInvoiceStores: flagPerStore('스토어 송장 설정 형식이 올바르지 않습니다.'),
  autoCancelStores: flagPerStore('스토어 자동 취소 설정 형식이 올바르지 않습니다.'),
  autoLoginStores: flagPerStore('스토어 자동 로그인 설정 형식이 올바르지 않습니다.'),
  autoOrderStores: {
    read: (value, now) =>
      readPerStore(value, (entry) => {
        if (!isRecord(entry)) return undefined
        const { enabled, minMarginRate, enabledAt } = entry
        if (!isFlag(enabled) || !isMargin(minMarginRate)) return undefined
        return { enabled, minMarginRate, enabledAt: isTime(enabledAt) ? enabledAt : enabled ? now : 0 }
      }),
    accepts: (value) => isRecord(value) && Object.values(value).every(isAutoOrderSetting),
    refusal: '자동 발주 설정은 마진율 0~100 정수와 켠 시각이 필요합니다.',
  },
  inquiryQuickReplies: {
    read: (value) => (isReplies(value) ? [...value] : undefined),
    accepts: isReplies,
    refusal: `빠른 답변은 ${MOST_REPLIES}개까지, 각 1~1000자로 입력하세요.`,
  },
  mcpEnabled: whole(isFlag, 'AI 연결 설정 형식이 올바르지 않습니다.'),
  mcpPort: whole(isPort, '포트는 1024~65535 사이의 정수를 입력하세요.'),
  tossInspectingGate: flagPerStore('토스 검수중 상한 설정 형식이 올바르지 않습니다.'),
  autoFillPaused: flagPerStore('자동 등록 일시 중지 설정 형식이 올바르지 않습니다.'),
  autoFillStores: lenient(normalizeFillStores),
  autoRotateStores: lenient(normalizeRotateStores),
  tossTemplates: lenient(normalizeTossTemplates),
  naverAddresses: lenient(normalizeNaverAddresses),
  st11Delivery: lenient(normalizeSt11Delivery),
}

// oxlint-disable-next-line typescript/no-unsafe-type-assertion -- the table has exactly these keys
const KEYS = Object.keys(SETTINGS) as (keyof AppSettings)[]
