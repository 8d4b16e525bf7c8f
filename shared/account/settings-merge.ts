import { isRecord, recordOf } from '../base/checks'
import { isSameJson } from '../base/json'
import { MOST_REPLIES } from './app-settings'
import {
  applySharedPatch,
  mergePatches,
  SHARED_SCALAR_KEYS,
  SHARED_STORE_MAP_KEYS,
  type SharedSettings,
  type SharedSettingsPatch,
} from './app-settings-sync'

/** Changes that the backend has not accepted yet. */
export interface UnsentChanges {
  pending: SharedSettingsPatch
  /** What each changed value was before; missing for changes that an older version has saved. */
  base?: SharedSettingsPatch
  /** Was sent without an answer: the backend may have taken it. */
  sent?: SharedSettingsPatch
}

type SharedKey = keyof SharedSettings

/** Names one setting. */
export interface SettingPlace {
  key: SharedKey
  /** Missing for settings that hold for all stores. */
  storeId?: string
}

interface MergedChanges {
  settings: SharedSettings
  /** What the backend must be told, as a change of its settings; undefined when it knows all of it. */
  unsent: (UnsentChanges & { base: SharedSettingsPatch }) | undefined
  /** What another computer has switched off while it was switched on here. */
  keptOff: SettingPlace[]
}

/** `later` was made on top of `earlier`. */
export const addChanges = (earlier: UnsentChanges | undefined, later: UnsentChanges): UnsentChanges => ({
  pending: mergePatches(earlier?.pending, later.pending),
  base: mergePatches(later.base, earlier?.base ?? {}),
  sent: earlier?.sent,
})

/**
 * Lays changes over settings that other computers may have changed meanwhile. Only the fields that were changed here
 * count. Where the same field has changed there, too, off wins: nothing may be bought or refunded that somebody wanted
 * to stop.
 */
export function mergeChanges(theirs: SharedSettings, { pending, base, sent }: UnsentChanges): MergedChanges {
  const patch: SharedSettingsPatch = {}
  const old: SharedSettingsPatch = {}
  const keptOff: SettingPlace[] = []
  const merge = (place: SettingPlace, values: Values) =>
    mergeValue(values, (there, here) => {
      if (!isOff(place.key, there)) return false
      if (!isOff(place.key, here)) keptOff.push(place)
      return true
    })

  for (const key of SHARED_SCALAR_KEYS) {
    if (pending[key] === undefined) continue
    const merged = merge(
      { key },
      { before: base?.[key], sent: sent?.[key], theirs: theirs[key], ours: pending[key] },
    )
    if (isSameJson(merged, theirs[key])) continue
    Object.assign(patch, { [key]: merged })
    Object.assign(old, { [key]: theirs[key] })
  }
  for (const key of SHARED_STORE_MAP_KEYS) {
    const [before, tried] = [entriesOf(base?.[key]), entriesOf(sent?.[key])]
    const there = entriesOf(theirs[key])
    const changed = [...entriesOf(pending[key])].flatMap(([storeId, ours]) => {
      const present = there.get(storeId) ?? null
      const merged = merge(
        { key, storeId },
        { before: before.get(storeId), sent: tried.get(storeId), theirs: present, ours },
      )
      return isSameJson(merged, present) ? [] : [{ storeId, merged, present }]
    })
    if (changed.length === 0) continue
    const entries = (of: 'merged' | 'present') =>
      Object.fromEntries(changed.map((change) => [change.storeId, change[of]]))
    Object.assign(patch, { [key]: entries('merged') })
    Object.assign(old, { [key]: entries('present') })
  }
  const unsent = Object.keys(patch).length > 0 ? { pending: patch, base: old } : undefined
  return { settings: applySharedPatch(theirs, patch), unsent, keptOff }
}

/**
 * What is left of the changes when the backend has answered to `sent`, with which they began. Only what was changed
 * since counts: of the rest the backend has decided.
 */
export const changedSince = (
  sent: SharedSettingsPatch | undefined,
  { pending, base }: UnsentChanges,
): UnsentChanges => ({ pending, base: mergePatches(base, sent ?? {}) })

/** The patch in parts that the backend can refuse one by one. */
export function partsOf(patch: SharedSettingsPatch): { place: SettingPlace; patch: SharedSettingsPatch }[] {
  const scalars = SHARED_SCALAR_KEYS.filter((key) => patch[key] !== undefined)
  return [
    ...scalars.map((key) => ({ place: { key }, patch: { [key]: patch[key] } })),
    ...SHARED_STORE_MAP_KEYS.flatMap((key) =>
      [...entriesOf(patch[key])].map(([storeId, entry]) => ({
        place: { key, storeId },
        patch: { [key]: Object.fromEntries([[storeId, entry]]) },
      })),
    ),
  ]
}

/** Null where there was nothing. */
interface Values {
  /** Undefined when nobody knows it. */
  before: unknown
  /** Undefined unless it is unclear whether the backend has taken it. */
  sent: unknown
  theirs: unknown
  ours: unknown
}

/** Whether their value counts where both have changed it. */
type Preference = (theirs: unknown, ours: unknown) => boolean

function mergeValue({ before, sent, theirs, ours }: Values, prefersTheirs: Preference): unknown {
  const isUnclear = sent !== undefined && !isSameJson(sent, before)
  if (before === undefined && !isUnclear) return ours
  if (isRecord(theirs) && isRecord(ours)) {
    const fields = new Set([...Object.keys(theirs), ...Object.keys(ours)])
    const [old, tried] = [recordOf(before), recordOf(sent)]
    const merged = [...fields].map((field) => [
      field,
      mergeValue(
        {
          before: old[field] ?? null,
          sent: isUnclear ? (tried[field] ?? null) : undefined,
          theirs: theirs[field] ?? null,
          ours: ours[field] ?? null,
        },
        // Only the switch of an entry says whether it is off.
        field === 'enabled' ? prefersTheirs : field === 'enabledAt' ? isLater : isNeverPreferred,
      ),
    ])
    return Object.fromEntries(merged.filter(([, value]) => value !== null))
  }
  // It was taken, and is perhaps no longer what it was then.
  if (isUnclear && !isSameJson(theirs, before)) {
    return mergeValue({ before: sent, sent: undefined, theirs, ours }, prefersTheirs)
  }
  if (isSameJson(ours, before)) return theirs
  // What is off as before may have been on meanwhile, if the backend has taken that.
  if ((isSameJson(theirs, before) && !isUnclear) || isSameJson(theirs, ours)) return ours
  if (Array.isArray(theirs) && Array.isArray(ours)) return mergeLists(before, theirs, ours)
  return prefersTheirs(theirs, ours) ? theirs : ours
}

/** What both have added and removed counts. */
function mergeLists(before: unknown, theirs: readonly unknown[], ours: readonly unknown[]) {
  const old: readonly unknown[] = Array.isArray(before) ? before : []
  const kept = ours.filter((one) => theirs.includes(one) || !old.includes(one))
  const added = theirs.filter((one) => !ours.includes(one) && !old.includes(one))
  return [...kept, ...added].slice(0, MOST_REPLIES)
}

const isNeverPreferred: Preference = () => false

/** What was paid before that time is not bought by itself. */
const isLater: Preference = (theirs, ours) => Number(theirs) > Number(ours)

/** Without an entry these do nothing in a store. */
const OFF_WITHOUT_ENTRY = new Set<SharedKey>(['autoOrderStores', 'autoFillStores', 'autoRotateStores'])

function isOff(key: SharedKey, value: unknown): boolean {
  if (key === 'autoFillPaused') return value === true
  if (value === null) return OFF_WITHOUT_ENTRY.has(key)
  return value === false || value === 'off' || (isRecord(value) && value.enabled === false)
}

const entriesOf = (map: object | undefined) => new Map<string, unknown>(Object.entries(map ?? {}))
