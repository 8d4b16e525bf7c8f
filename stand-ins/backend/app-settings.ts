/*
 * Keeps one settings document for each account and serves it to the account's computers. It starts
 * empty at version 0, is filled once by a seed that must hold every kind, and only then takes
 * patches, each of which raises the version by one. Seeds and patches both pass through `checked`,
 * so a bad value is refused before the document changes.
 */
import { isRecord, recordOf } from '../../shared/base/checks'
import { json } from '../server'
import { type BackendSite, accountOf, refusal } from './account'

const isFlag = (value: unknown) => typeof value === 'boolean'
const isLevel = (value: unknown) => value === 'all' || value === 'important' || value === 'off'

/** The settings that all computers of an account share, each with the check of its value. */
const KINDS = new Map<string, (value: unknown) => boolean>([
  ['autoInvoiceDefault', isFlag],
  ['autoCancelDefault', isFlag],
  ['autoContractReports', isFlag],
  ['orderKakaoNotify', isLevel],
  ['inquiryKakaoNotify', isLevel],
  ['inquiryQuickReplies', Array.isArray],
  ['autoInvoiceStores', isRecord],
  ['autoCancelStores', isRecord],
  ['autoOrderStores', isRecord],
  ['autoFillStores', isRecord],
  ['autoFillPaused', isRecord],
  ['autoRotateStores', isRecord],
  ['tossTemplates', isRecord],
  ['naverAddresses', isRecord],
  ['tossInspectingGate', isRecord],
  ['st11Delivery', isRecord],
])

function checked(values: unknown): Record<string, unknown> {
  const entries = isRecord(values) ? Object.entries(values) : []
  // An unknown key has no check, so the optional call gives undefined and the whole request is
  // refused, as it is for an empty one.
  if (entries.length === 0 || !entries.every(([key, value]) => KINDS.get(key)?.(value))) {
    throw refusal(400, 'APP_SETTINGS_INVALID', '설정 값이 올바르지 않습니다.')
  }
  return Object.fromEntries(entries)
}

/** Settings by store change store by store; null removes a store. */
function merged(old: unknown, change: unknown): unknown {
  if (!isRecord(change)) return change
  // In a map even `__proto__` is an ordinary key. From `{a: true, b: true}` the change `{a: null,
  // c: false}` makes `{b: true, c: false}`.
  const stores = new Map(Object.entries(recordOf(old)))
  for (const [storeId, entry] of Object.entries(change)) {
    if (entry === null) stores.delete(storeId)
    else stores.set(storeId, entry)
  }
  return Object.fromEntries(stores)
}

export function appSettingsRoutes(site: BackendSite) {
  site.on('GET /app-settings', (call) => json(accountOf(call).appSettings))

  site.on('PATCH /app-settings', (call) => {
    const document = accountOf(call).appSettings
    if (document.settings === null) {
      throw refusal(409, 'APP_SETTINGS_NOT_SEEDED', '저장된 공유 설정이 없습니다.')
    }
    for (const [key, change] of Object.entries(checked(call.body.patch))) {
      document.settings[key] = merged(document.settings[key], change)
    }
    document.version += 1
    return json(document)
  })

  site.on('POST /app-settings/seed', (call) => {
    const document = accountOf(call).appSettings
    const settings = checked(call.body.settings)
    const missing = [...KINDS.keys()].some((key) => !Object.hasOwn(settings, key))
    if (missing) throw refusal(400, 'APP_SETTINGS_INVALID', '공유 설정이 모두 있어야 합니다.')
    // Of two computers that seed, the first wins; the second gets `seeded: false` and the document
    // already stored.
    const seeded = document.settings === null
    if (seeded) Object.assign(document, { version: 1, settings })
    return json({ seeded, document })
  })
}
