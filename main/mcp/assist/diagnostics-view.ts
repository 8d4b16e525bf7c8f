/*
 * Turns the diagnostic report, the environment and the store setup into one answer that fits the
 * length agents accept. Important log entries are picked and sorted newest first once, and the
 * health rows, the summary by code and the entry list all build on that order. Everything except
 * the entries is put together first; the entries then get the room that is left. A failing
 * environment or store setup costs only its own part of the answer, while an error from reading
 * the report itself reaches the caller.
 */
import { SECOND } from '../../../shared/base/time'
import { areaLabel } from '../../../shared/diagnostics/capabilities'
import type { DiagLogEntry } from '../../../shared/diagnostics/log-record'
import { diagnosticName, diagnosticPauseCopy } from '../../../shared/diagnostics/operation-names'
import { deriveDiagnosticStatus, visibleDiagnosticRows } from '../../../shared/diagnostics/operation-status'
import { formatKst, readable } from '../../../shared/mcp/view-forms'
import type { StoreSetupStep, StoreSetupView } from '../../../shared/stores/store-setup-record'
import { DeadlineError, withDeadline } from '../../base/clock'
import type { DiagnosticReport } from '../../diagnostics/incident-report'
import { sanitize } from '../../diagnostics/sanitize'
import type { ReportEnvironment } from '../../notices/error-report-payload'
import type { McpDataSource } from '../data-source'
import type { TroubleshootingGuide } from './guides/guide'
import { capabilityImpact, CODE_GUIDES, guideFor, WHO_LABELS } from './troubleshooting'

const ENTRY_LIMIT = 60
/**
 * Limits the groups in the summary by code. Counting happens before this cut, so the counts stay
 * complete.
 */
const CODE_LIMIT = 20
/** Agents refuse longer answers, and then the seller would hear of none of it. */
const LONGEST = 25_000
/** Of many stores not all fit in beside the troubles. */
const ROOM_FOR_SETUP = 6000
/** Every marketplace is asked whether it is logged in. */
const SETUP_TIMEOUT_MS = 20 * SECOND
const GIBIBYTE = 1024 ** 3

const NOTE =
  '오류 신고에 함께 실리는 진단 자료(고객 정보는 지워짐)와 같은 내용입니다. 시각은 한국 시간입니다. 원인 판단은 추정이며, 확인되지 않은 것은 추정이라고 안내하세요.'

/** A guide as agents get it. */
export const guideView = ({ who, title, meaning, steps, report }: TroubleshootingGuide) => ({
  who,
  whoLabel: WHO_LABELS[who],
  title,
  meaning,
  steps,
  report,
})

/** What needs attention in the application, and what the seller can do about it. */
export async function buildDiagnosticsView(source: McpDataSource) {
  const now = source.now()
  const report = source.diagnostics()
  // Started before the setup is awaited, so both run at the same time. The catch is attached right
  // here because a failure during that wait would otherwise be an unhandled rejection.
  const reading = source.environment().catch(() => undefined)
  const storeSetup = await setupOf(source)
  // Newest first is a precondition of healthOf and codesOf: both take the first entry they meet
  // for a key as the newest.
  const important = report.entries.filter(isImportant).toSorted((one, other) => other.ts - one.ts)
  const health = healthOf(report, important, now)
  const paused = report.health.filter((row) => row.paused)
  const failed = report.contractChecks.filter(({ ok }) => !ok)
  const view = {
    basis: { generatedAt: formatKst(now, true), note: NOTE, whoLegend: WHO_LABELS },
    app: appView(report, await reading),
    summary: {
      needsAttention: health.filter(({ needsAttention }) => needsAttention).length,
      paused: paused.length,
      failedContractChecks: failed.length,
      importantEntries: important.length,
    },
    paused: paused.map((row) => pausedView(row, report.pauseReasons?.[keyOf(row)])),
    health,
    ...(failed.length > 0 && {
      failedContractChecks: failed.map(({ name, detail }) => ({ name, detail: clean(detail, 200) })),
    }),
    ...storeSetup,
    codes: codesOf(important),
  }
  // What the answer without entries leaves free, in characters of JSON: if the rest takes 10,000,
  // the entries get 15,000. Each entry costs its own length and one for the comma. The filter
  // below subtracts as it goes and the room never grows again, so after the first entry that does
  // not fit all older ones are dropped too, and the newest remain without gaps.
  let room = LONGEST - JSON.stringify({ ...view, entries: [] }).length
  const entries = important
    .slice(0, ENTRY_LIMIT)
    .map(entryView)
    .filter((entry) => (room -= JSON.stringify(entry).length + 1) > 0)
  return { ...view, entries }
}

/**
 * Pause reasons are stored under the same form, such as 'toss.orders', so changing it here would
 * break their lookup.
 */
const keyOf = ({ area, operation }: { area: string; operation: string }) => `${area}.${operation}`

/** Undefined when nothing is left, so that the key is missing. */
const clean = (text: string | undefined, length: number) => sanitize(text ?? '', length).trim() || undefined

/** Among ordinary entries only those that explain something. */
const isImportant = ({ code, level }: DiagLogEntry) =>
  code !== 'SUCCESS' && (level !== 'info' || CODE_GUIDES.has(code))

function appView(report: DiagnosticReport, environment: ReportEnvironment | undefined) {
  const { platform, appVersion } = report
  // Without an environment the report still knows version and platform, so an agent can at least
  // name those.
  if (environment === undefined) return { version: appVersion, platform }
  const { app, os, update, disk, uptimeSeconds, settings, stores } = environment
  const { freeBytes } = disk
  // The free space is rounded to a tenth for reading, but the low mark uses the exact bytes:
  // 2,100,000,000 bytes show as 2 and still count as low, being less than 2 × 1024³.
  return {
    version: app.version,
    platform,
    os,
    update: { status: update.status, message: clean(update.message, 200), version: update.version },
    ...(freeBytes !== undefined && {
      disk: { freeGb: Math.round((freeBytes / GIBIBYTE) * 10) / 10, low: freeBytes < 2 * GIBIBYTE },
    }),
    uptimeSeconds,
    settings,
    stores,
  }
}

type HealthRow = DiagnosticReport['health'][number]
type PauseReasons = NonNullable<DiagnosticReport['pauseReasons']>

/**
 * A pause without a recorded reason gets the guide for CONTRACT_CHANGED, while pauseReason itself
 * stays undefined, so the fallback does not pass for a recorded fact.
 */
function pausedView(row: HealthRow, pauseReason: PauseReasons[string] | undefined) {
  const { source, automations } = capabilityImpact(row.area, row.operation)
  return {
    key: keyOf(row),
    feature: diagnosticName(row),
    source,
    reason: diagnosticPauseCopy(row, pauseReason).reason,
    pauseReason,
    stopsAutomations: automations,
    allStores: true,
    guide: guideView(guideFor({ code: pauseReason ?? 'CONTRACT_CHANGED' })),
  }
}

/** As the status page tells it, what needs attention first. */
function healthOf(
  { health, pauseReasons }: DiagnosticReport,
  important: readonly DiagLogEntry[],
  now: number,
) {
  // The newest failure of each feature. Info entries are passed over: they can be important for
  // their guide, but they are no failures.
  const failures = new Map<string, DiagLogEntry>()
  for (const entry of important) {
    if (entry.level !== 'info' && !failures.has(keyOf(entry))) failures.set(keyOf(entry), entry)
  }
  const items = visibleDiagnosticRows(health, now).map((row) => {
    const key = keyOf(row)
    const failure = failures.get(key)
    // For a paused feature the recorded reason goes before the latest failure, since something
    // logged after the pause does not explain it. A row that is not paused ignores a reason that
    // is still recorded.
    const lastCode = (row.paused ? pauseReasons?.[key] : undefined) ?? failure?.code
    const { label, description, needsAttention } = deriveDiagnosticStatus({ ...row, lastCode }, now)
    return {
      key,
      group: areaLabel(row.area),
      feature: diagnosticName(row),
      status: label,
      description,
      needsAttention,
      lastSuccessAt: formatKst(row.lastSuccessAt) ?? undefined,
      lastFailureAt: formatKst(row.lastFailureAt) ?? undefined,
      failures24h: row.failures24h,
      ...(needsAttention && failure && { lastCode: failure.code, ...briefly(failure) }),
    }
  })
  // The sort is stable, so within both halves the rows keep the order they came in.
  return items.toSorted((one, other) => Number(other.needsAttention) - Number(one.needsAttention))
}

function briefly(entry: DiagLogEntry) {
  const { title, who } = guideFor(entry)
  return { meaning: title, who }
}

/**
 * A state without an entry here is passed on under its own name. Finished steps are filtered out
 * before the lookup.
 */
const STEP_STATES: Partial<Record<StoreSetupStep['state'], string>> = {
  todo: '할 차례',
  error: '저장돼 있지만 실제로 안 됨',
  locked: '앞 단계가 끝나야 함',
}

/**
 * Does not reject: a timeout or a failure becomes a text in place of the list, and the rest of the
 * answer goes out.
 */
async function setupOf({ clock, storeSetup }: McpDataSource) {
  try {
    const all = (await withDeadline(clock, SETUP_TIMEOUT_MS, storeSetup)).map(setupView)
    const shown = readable(all, ROOM_FOR_SETUP)
    // Nothing was cut, so the stores keep their order and no note is needed.
    if (shown.length === all.length) return { storeSetup: all }
    const left = all.filter(({ complete }) => !complete).length
    // Number(false) is 0 and sorts before 1, so stores with steps left come first and are first in
    // line for the limited room. The note relies on this when it says they stand in front.
    const unfinished = all.toSorted((one, other) => Number(one.complete) - Number(other.complete))
    return {
      storeSetup: readable(unfinished, ROOM_FOR_SETUP),
      storeSetupNote: `답이 길어 스토어 ${all.length}개 가운데 일부만 줍니다. 설정이 남은 스토어는 ${left}개이고 앞에 있습니다. 나머지는 앱의 「할 일」에서 보세요.`,
    }
  } catch (error) {
    const unavailable =
      error instanceof DeadlineError
        ? '스토어 설정 상태를 확인하는 데 시간이 오래 걸려 이번에는 빼고 답합니다.'
        : '스토어 설정 상태를 가져오지 못했습니다.'
    return { storeSetup: { unavailable } }
  }
}

/** Finished steps are only counted: their texts hold a user id and a phone number. */
const setupView = ({ storeId, title, marketplaceType, complete, steps }: StoreSetupView) => ({
  storeId,
  title,
  marketplace: marketplaceType,
  complete,
  doneSteps: steps.filter(({ state }) => state === 'done').length,
  remaining: steps
    .filter(({ state }) => state !== 'done')
    .map(({ id, label, state, detail }) => ({
      step: clean(label, 80) ?? id,
      state: STEP_STATES[state] ?? state,
      detail: clean(detail, 200),
    })),
})

/** The latest codes, each with its newest entry. */
function codesOf(important: readonly DiagLogEntry[]) {
  // A map keeps the order of insertion, and the entries arrive newest first. The groups are
  // therefore ordered by their newest entry, and later entries of a code only raise its count.
  const groups = new Map<string, { newest: DiagLogEntry; count: number }>()
  for (const entry of important) {
    const group = groups.get(entry.code)
    if (group) group.count++
    else groups.set(entry.code, { newest: entry, count: 1 })
  }
  return [...groups.values()].slice(0, CODE_LIMIT).map(({ newest, count }) => {
    const guide = guideFor(newest)
    const { code, ts, cls } = newest
    return { code, count, lastAt: formatKst(ts, true), cls, basis: guide.basis, ...guideView(guide) }
  })
}

/** Without paths and structures, which tell an agent nothing. */
const entryView = (entry: DiagLogEntry) => ({
  at: formatKst(entry.ts, true),
  level: entry.level,
  source: areaLabel(entry.area),
  feature: diagnosticName(entry),
  code: entry.code,
  cls: entry.cls,
  message: sanitize(entry.message, 300),
  storeTail: entry.storeTail,
  httpStatus: entry.http?.status,
  ...briefly(entry),
})
