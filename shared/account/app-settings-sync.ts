import { migrateAppSettings } from './app-settings'
import { isRecord } from '../base/checks'
import { entryOf, readPerStore } from '../stores/per-store'
import type { AppSettings, PerStore } from './settings-record'

/*
 * Settings about the business are shared by all computers of the account. Settings about one computer stay on it.
 */

export const SHARED_SCALAR_KEYS = [
  'autoInvoiceDefault',
  'autoCancelDefault',
  'autoContractReports',
  'orderKakaoNotify',
  'inquiryKakaoNotify',
  'inquiryQuickReplies',
] as const satisfies readonly (keyof AppSettings)[]

/** Sent store by store, so that two computers can change different stores at the same time. */
export const SHARED_STORE_MAP_KEYS = [
  'autoInvoiceStores',
  'autoCancelStores',
  'autoOrderStores',
  'autoFillStores',
  'autoFillPaused',
  'autoRotateStores',
  'tossTemplates',
  'naverAddresses',
  'tossInspectingGate',
  'st11Delivery',
] as const satisfies readonly (keyof AppSettings)[]

export const LOCAL_ONLY_KEYS = [
  'theme',
  'closeToTray',
  'preventSleep',
  'launchAtLogin',
  'launchAtLoginAsked',
  'systemNotifications',
  'centerCredentialAutoSave',
  'autoLoginStores',
  'orderAppNotify',
  'inquiryAppNotify',
  'mcpEnabled',
  'mcpPort',
] as const satisfies readonly (keyof AppSettings)[]

const SHARED_KEYS = [...SHARED_SCALAR_KEYS, ...SHARED_STORE_MAP_KEYS]

type ScalarKey = (typeof SHARED_SCALAR_KEYS)[number]
type StoreMapKey = (typeof SHARED_STORE_MAP_KEYS)[number]

export type SharedSettings = Required<Pick<AppSettings, ScalarKey | StoreMapKey>>

/** A change of some shared settings. Maps contain only the stores that change; null removes a store's entry. */
export type SharedSettingsPatch = Partial<Pick<AppSettings, ScalarKey>> & {
  [Key in StoreMapKey]?: PerStore<SharedSettings[Key][string] | null>
}

/** The backend's copy. It has version 0 or no settings until a computer of the account has sent some. */
export interface SharedSettingsDocument {
  version: number
  settings?: SharedSettings | null
}

/** A copy of all shared settings. */
export function pickShared(settings: AppSettings): SharedSettings {
  const valid = { ...EMPTY_MAPS, ...migrateAppSettings(settings) }
  return pick(valid, SHARED_KEYS)
}

/** The settings with those of the backend applied. Only shared settings change, whatever else the backend sends. */
export const withShared = (settings: AppSettings, shared: Partial<SharedSettings>): AppSettings => ({
  ...settings,
  ...pick(shared, SHARED_KEYS),
})

export const pickLocalOnly = (settings: AppSettings): Partial<AppSettings> => pick(settings, LOCAL_ONLY_KEYS)

/** The change from one record to the other; undefined when no shared setting differs. */
export function sharedDiff(before: AppSettings, after: AppSettings): SharedSettingsPatch | undefined {
  const [old, current] = [pickShared(before), pickShared(after)]
  const scalars = SHARED_SCALAR_KEYS.filter((key) => !same(old[key], current[key]))
  const patch: SharedSettingsPatch = pick(current, scalars)
  for (const key of SHARED_STORE_MAP_KEYS) {
    const [before, after]: PerStore<unknown>[] = [old[key], current[key]]
    const changed = Object.keys({ ...before, ...after })
      .filter((storeId) => !same(entryOf(before, storeId), entryOf(after, storeId)))
      .map((storeId) => [storeId, entryOf(after, storeId) ?? null])
    if (changed.length > 0) Object.assign(patch, { [key]: Object.fromEntries(changed) })
  }
  return Object.keys(patch).length > 0 ? patch : undefined
}

/** One patch in place of two. Where both change a value, the later one counts. */
export function mergePatches(
  earlier: SharedSettingsPatch | undefined,
  later: SharedSettingsPatch,
): SharedSettingsPatch {
  const merged = { ...earlier, ...later }
  for (const key of SHARED_STORE_MAP_KEYS) {
    if (later[key] !== undefined) Object.assign(merged, { [key]: { ...earlier?.[key], ...later[key] } })
  }
  return merged
}

export function applySharedPatch(shared: SharedSettings, patch: SharedSettingsPatch): SharedSettings {
  const result = { ...shared, ...pick(patch, SHARED_SCALAR_KEYS) }
  for (const key of SHARED_STORE_MAP_KEYS) {
    if (patch[key] === undefined) continue
    const entries = { ...shared[key], ...patch[key] }
    Object.assign(result, { [key]: readPerStore(entries, (entry) => entry ?? undefined) })
  }
  return result
}

/** Reads a saved patch. Its values are not checked, because the backend refuses invalid ones. */
export function readSharedPatch(value: unknown): SharedSettingsPatch | undefined {
  if (!isRecord(value)) return undefined
  const maps = SHARED_STORE_MAP_KEYS.filter((key) => isRecord(value[key]))
  // oxlint-disable-next-line typescript/no-unsafe-type-assertion
  const patch = pick(value, [...SHARED_SCALAR_KEYS, ...maps]) as SharedSettingsPatch
  return Object.keys(patch).length > 0 ? patch : undefined
}

/** Empty maps in place of missing ones, because other computers get all of them. */
const EMPTY_MAPS = {
  autoFillStores: {},
  autoFillPaused: {},
  autoRotateStores: {},
  tossTemplates: {},
  naverAddresses: {},
  tossInspectingGate: {},
  st11Delivery: {},
}

/** Comparing JSON works because `migrateAppSettings` gives all entries the same order of fields. */
const same = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b)

function pick<Whole extends object, Key extends keyof Whole>(
  whole: Whole,
  keys: readonly Key[],
): Pick<Whole, Key> {
  const entries = keys.flatMap((key) => (whole[key] === undefined ? [] : [[key, whole[key]]]))
  return Object.fromEntries(entries)
}
