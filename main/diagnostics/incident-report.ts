/*
 * Builds the two kinds of report from a snapshot of the log: one about a single incident, and one
 * that goes with the seller's own text. Both choose their entries, reduce health rows and contract
 * checks to the fields that are needed, and pass through `withinBudget` at the end. Texts of the
 * incident and of the center's rejection are sanitized on the way, while log entries are taken
 * over as the snapshot holds them.
 */
import type { Capability } from '../../shared/diagnostics/capability'
import { findCapability, isMarket, manifests, operationLabel } from '../../shared/diagnostics/capabilities'
import type {
  DiagLogEntry,
  DiagnosticsSnapshot,
  HealthRow,
  MarkerCheck,
} from '../../shared/diagnostics/log-record'
import type { CenterRejection } from '../../shared/smartstore/center-rejection-record'
import { rejectionFingerprint } from '../../shared/smartstore/center-rejection'
import { sanitize } from './sanitize'

/**
 * Counts the entry that caused the report, so up to 49 others join it.
 */
const REPORT_ENTRY_LIMIT = 50
/** The backend takes no more of them. */
const MANUAL_ENTRY_LIMIT = 300
/** Below the backend's own limit. */
const REPORT_BYTE_BUDGET = 300 * 1024

export interface IncidentOccurrence {
  ts: number
  /** The last characters of the store's id. */
  store?: string
}

/** What the maker gets to find a fault: no customer data, no ids of stores, no secrets. */
export interface DiagnosticReport {
  kind: 'auto-incident' | 'manual'
  appVersion: string
  platform: string
  entries: DiagLogEntry[]
  health: Omit<HealthRow, 'lastCode'>[]
  contractChecks: Pick<MarkerCheck, 'name' | 'ok' | 'detail'>[]
  centerAssets: Record<string, string>
  /**
   * The type names just `area`, but `incidentReport` puts many more fields in this object. Code
   * that reads them through this type has to declare them here first.
   */
  incident?: { area: string }
  pauseReasons?: DiagnosticsSnapshot['pauseReasons']
  summary?: string
}

/** Names the cause of a failure. The diagnostics forget by this name that a report was sent, so it must not change. */
export const incidentFingerprint = ({ area, operation, cls, code }: DiagLogEntry): string =>
  `${area}.${operation}:${cls ?? ''}:${code}`.slice(0, 200)

interface ReportSource {
  version: string
  snapshot: DiagnosticsSnapshot
}

/**
 * Describes one failure, with `entry` as its cause. `occurrences` must not be empty: `Math.min()`
 * without values gives Infinity, which JSON writes as null.
 */
export function incidentReport(
  { version, snapshot }: ReportSource,
  entry: DiagLogEntry,
  occurrences: readonly IncidentOccurrence[],
  rejection?: CenterRejection,
): DiagnosticReport {
  const { area, operation, code, http, expected, shape, errorCode } = entry
  const capability = isMarket(area) ? findCapability(area, operation) : undefined
  const row = snapshot.health.find((one) => one.area === area && one.operation === operation)
  const times = occurrences.map(({ ts }) => ts)
  const key = incidentFingerprint(entry)
  // Entries with the same cause. One with the same time counts as `entry` itself and is not
  // repeated.
  const others = snapshot.entries.filter((one) => incidentFingerprint(one) === key && one.ts !== entry.ts)
  // A rejection by the center brings its own fingerprint and the class `business`. `stores` counts
  // different stores: occurrences with `a`, `a` and no store give 1.
  const incident = {
    fingerprint: rejection ? rejectionFingerprint(rejection) : key,
    cls: rejection ? 'business' : entry.cls,
    area,
    operation,
    label: operationLabel(area, operation) ?? operation,
    code,
    mode: capability?.mode ?? 'none',
    occurrences: occurrences.length,
    firstAt: Math.min(...times),
    lastAt: Math.max(...times),
    stores: new Set(occurrences.flatMap(({ store }) => store ?? [])).size,
    lastSuccessAt: row?.lastSuccessAt,
    paused: row?.paused === true,
    http,
    expected,
    shape,
    errorCode,
    reason: sanitize(entry.message),
    files: filesOf(area, operation, capability),
    rejection: rejection && cleanRejection(rejection),
  }
  // `entry` must come first, because `withinBudget` spares the first one. `slice(1 -
  // REPORT_ENTRY_LIMIT)` is `slice(-49)` and takes the last of the others.
  return withinBudget({
    kind: 'auto-incident',
    incident,
    appVersion: version,
    platform: platformName,
    entries: [entry, ...others.slice(1 - REPORT_ENTRY_LIMIT)],
    health: snapshot.health.filter((one) => one.area === area).map(healthOf),
    contractChecks: snapshot.contractChecks
      .filter((check) => check.area === area && isKnown(check))
      .map(checkOf),
    centerAssets: area === 'smartstore' ? snapshot.centerAssets : {},
  })
}

/** The report that goes with what the seller writes. */
export function manualReport({ version, snapshot }: ReportSource, summary = ''): DiagnosticReport {
  const { entries, health, contractChecks, centerAssets, pauseReasons } = snapshot
  const recent = entries.slice(-MANUAL_ENTRY_LIMIT)
  // Logins and sleep explain much, and are rare.
  const carried = entries
    .slice(0, -MANUAL_ENTRY_LIMIT)
    .filter(({ operation }) => operation === 'login' || operation === 'power')
    .slice(-30)
  // Each carried entry takes the place of the oldest recent one, so the limit holds. Of 1000
  // entries with 12 logins among the first 700, those 12 and the last 288 are sent. With 300
  // entries or fewer nothing is carried and all are sent.
  return withinBudget({
    entries: [...carried, ...recent.slice(carried.length)],
    health: health.map(healthOf),
    contractChecks: contractChecks.filter(isKnown).map(checkOf),
    centerAssets,
    pauseReasons,
    kind: 'manual',
    appVersion: version,
    platform: platformName,
    ...(summary && { summary: sanitize(summary) }),
  })
}

const platformName = `${process.platform}-${process.arch}`

/**
 * The key stays in the object with the value undefined, and `JSON.stringify` leaves it out.
 */
const healthOf = (row: HealthRow) => ({ ...row, lastCode: undefined })
const isKnown = ({ status }: MarkerCheck) => status !== 'unknown'
const checkOf = ({ name, ok, detail }: MarkerCheck) => ({ name, ok, ...(detail && { detail }) })

/** The files that the maker should look at. */
function filesOf(area: string, operation: string, capability: Capability | undefined): string[] {
  if (!isMarket(area)) return []
  // An operation may be the name of an automation instead of a capability. Its files are then
  // those of all capabilities it needs, and the set below drops files that several of them share.
  const needed = Object.entries(manifests[area].automations).find(([name]) => name === operation)?.[1] ?? []
  const capabilities = capability ? [capability] : needed.flatMap((name) => findCapability(area, name) ?? [])
  const files = new Set(capabilities.flatMap(({ code }) => code))
  return [...files].slice(0, 20).map((file) => file.slice(0, 200))
}

/** Removes the oldest entries but the first, which is the cause, until the report is small enough. */
export function withinBudget<Report extends { entries: DiagLogEntry[] }>(
  report: Report,
  budget = REPORT_BYTE_BUDGET,
): Report {
  const [first, ...entries] = report.entries
  // Measured once: a whole measuring for each entry would stop the application for seconds.
  let excess = bytesOf(report) - budget
  // The added byte is the comma between two entries. With an excess of 250 and entries of 99
  // bytes, three are removed: 150, 50, -50. When just the first entry is left the loop ends,
  // whatever the size is then.
  while (excess > 0 && entries.length > 0) excess -= bytesOf(entries.shift()) + 1
  return { ...report, entries: first ? [first, ...entries] : [] }
}

/**
 * Counts bytes of UTF-8 and not characters, because a Korean syllable takes three bytes.
 */
export const bytesOf = (value: unknown) => Buffer.byteLength(JSON.stringify(value))

/**
 * Copies field by field, so that a field added to `CenterRejection` does not enter the reports
 * until it is listed here.
 */
function cleanRejection({
  market,
  task,
  status,
  fields,
  codes,
  messages,
  request,
  product,
}: CenterRejection) {
  // Limits the number of texts as well as the length of each. Request fields may be 100, the other
  // lists 20.
  const texts = (list: readonly string[], length: number, most = 20) =>
    list.slice(0, most).map((text) => sanitize(text, length))
  return {
    market: sanitize(market),
    task: sanitize(task),
    status,
    fields: texts(fields, 120),
    codes: texts(codes, 80),
    messages: texts(messages, 300),
    request: {
      method: sanitize(request.method, 10),
      path: sanitize(request.path, 200),
      fields: texts(request.fields, 80, 100),
    },
    product: {
      ...(product.categoryId && { categoryId: sanitize(product.categoryId, 40) }),
      ...(product.statusType && { statusType: sanitize(product.statusType, 40) }),
      optionUsable: product.optionUsable,
      optionCount: product.optionCount,
      shape: sanitize(product.shape, 2000),
    },
  }
}
