import { statfsSync } from 'node:fs'
import {
  arch,
  availableParallelism,
  cpus,
  freemem,
  platform,
  release,
  totalmem,
  uptime,
  version,
} from 'node:os'
import type { Display, RuntimeInfo } from '../../platform/shell'
import type { AppSettings } from '../../shared/account/settings-record'
import { isRecord, recordOf } from '../../shared/base/checks'
import {
  ERROR_REPORT_ANALYSIS_MAX,
  ERROR_REPORT_DESCRIPTION_MAX,
  ERROR_REPORT_DESCRIPTION_MIN,
  ERROR_REPORT_MAX_BYTES,
  type ErrorReportInput,
  errorReportAreas,
  type ReportScreenState,
} from '../../shared/notices/error-report'
import type { UpdateState } from '../../shared/notices/update-state'
import { bytesOf, type DiagnosticReport, withinBudget } from '../diagnostics/incident-report'
import { sanitize } from '../diagnostics/sanitize'

/** Checks what the page has sent. */
export function parseErrorReportInput(raw: unknown): ErrorReportInput {
  const { area: asked, description: written, attachScreenshot } = recordOf(raw)
  const area = errorReportAreas.find((one) => one === asked)
  if (area === undefined) throw new Error('신고 영역을 선택하세요.')
  const description = typeof written === 'string' ? written.trim() : ''
  const [least, most] = [ERROR_REPORT_DESCRIPTION_MIN, ERROR_REPORT_DESCRIPTION_MAX]
  if (description.length < least || description.length > most) {
    throw new Error(`설명은 ${least}자 이상 ${most}자 이하로 입력하세요.`)
  }
  return { area, description, attachScreenshot: attachScreenshot === true }
}

/** One line without anything that tells a person. Cleaned before it is cut, or half a phone number would stay. */
const lineOf = (value: unknown, length: number) =>
  typeof value === 'string'
    ? sanitize(value.replaceAll(/\s+/g, ' ').trim(), value.length).slice(0, length)
    : ''

const linesOf = (value: unknown, most: number, length: number) =>
  (Array.isArray(value) ? value : [])
    .slice(0, most)
    .map((one: unknown) => lineOf(one, length))
    .filter(Boolean)

const pixelsOf = (value: unknown) =>
  typeof value === 'number' && Number.isFinite(value) ? Math.min(20_000, Math.max(0, Math.round(value))) : 0

export function sanitizeScreen(raw: unknown): ReportScreenState {
  const { page, market, tabs, filters, messages, window } = recordOf(raw)
  const { width, height } = recordOf(window)
  const chosen = isRecord(filters) && !Array.isArray(filters) ? Object.entries(filters).slice(0, 20) : []
  const cleanMarket = lineOf(market, 20)
  return {
    page: lineOf(page, 40),
    ...(cleanMarket && { market: cleanMarket }),
    tabs: linesOf(tabs, 10, 60),
    filters: Object.fromEntries(
      chosen.map(([label, value]) => [lineOf(label, 60), lineOf(value, 100)]).filter(([label]) => label),
    ),
    messages: linesOf(messages, 20, 200),
    window: { width: pixelsOf(width), height: pixelsOf(height) },
  }
}

interface EnvironmentSources {
  app: RuntimeInfo
  userDataPath: string
  displays: readonly Display[]
  update: UpdateState
  settings: AppSettings
  /** With the state of each store's last collection. */
  stores: readonly { marketplace: string; state?: string }[]
}

export function collectEnvironment(sources: EnvironmentSources) {
  const { app, userDataPath, displays, update, settings, stores } = sources
  const processors = cpus()
  return {
    app: { version: app.version, packaged: app.packaged, ...app.versions },
    os: { platform: platform(), release: release(), version: version(), arch: arch() },
    cpu: {
      model: processors[0]?.model ?? 'unknown',
      cores: processors.length || availableParallelism(),
    },
    memory: { totalBytes: totalmem(), freeBytes: freemem(), appRssBytes: process.memoryUsage.rss() },
    disk: diskOf(userDataPath),
    displays: displays.map(({ bounds: { width, height }, scaleFactor }) => ({ width, height, scaleFactor })),
    locale: app.locale,
    timeZone: Intl.DateTimeFormat().resolvedOptions().timeZone,
    utcOffsetMinutes: -new Date().getTimezoneOffset(),
    uptimeSeconds: { app: Math.round(process.uptime()), system: Math.round(uptime()) },
    update: {
      status: update.status,
      message: lineOf(update.message, 200),
      version: update.version,
      percent: update.percent,
    },
    settings: settingsAllowlist(settings),
    stores: summarizeStores(stores),
  }
}

function diskOf(path: string) {
  try {
    const { blocks, bavail, bsize } = statfsSync(path)
    return { totalBytes: blocks * bsize, freeBytes: bavail * bsize }
  } catch {
    return { unavailable: true }
  }
}

/** Only switches and levels, by name: a new setting travels when it is added here. */
function settingsAllowlist(settings: AppSettings) {
  const countOf = (entries: object | undefined) => {
    const values: unknown[] = Object.values(entries ?? {})
    const isOn = (value: unknown) => value === true || (isRecord(value) && value.enabled === true)
    return { enabled: values.filter(isOn).length, total: values.length }
  }
  return {
    theme: settings.theme,
    orderAppNotify: settings.orderAppNotify,
    orderKakaoNotify: settings.orderKakaoNotify,
    inquiryAppNotify: settings.inquiryAppNotify,
    inquiryKakaoNotify: settings.inquiryKakaoNotify,
    systemNotifications: settings.systemNotifications,
    closeToTray: settings.closeToTray,
    preventSleep: settings.preventSleep,
    launchAtLogin: settings.launchAtLogin,
    autoContractReports: settings.autoContractReports,
    mcpEnabled: settings.mcpEnabled === true,
    autoInvoiceDefault: settings.autoInvoiceDefault,
    autoCancelDefault: settings.autoCancelDefault,
    autoInvoiceStores: countOf(settings.autoInvoiceStores),
    autoOrderStores: countOf(settings.autoOrderStores),
    autoCancelStores: countOf(settings.autoCancelStores),
    autoFillStores: countOf(settings.autoFillStores),
    autoFillPaused: countOf(settings.autoFillPaused),
    autoRotateStores: countOf(settings.autoRotateStores),
    autoLoginStores: countOf(settings.autoLoginStores),
  }
}

function summarizeStores(stores: EnvironmentSources['stores']) {
  const byMarketplace = new Map<string, { count: number; states: Map<string, number> }>()
  for (const { marketplace, state = 'unknown' } of stores) {
    const group = byMarketplace.get(marketplace) ?? { count: 0, states: new Map<string, number>() }
    group.count += 1
    group.states.set(state, (group.states.get(state) ?? 0) + 1)
    byMarketplace.set(marketplace, group)
  }
  const groups = [...byMarketplace].map(([name, { count, states }]) => [
    name,
    { count, states: Object.fromEntries(states) },
  ])
  return { total: stores.length, byMarketplace: Object.fromEntries(groups) }
}

export type ReportEnvironment = ReturnType<typeof collectEnvironment>

export type ErrorReportPayload = ReturnType<typeof buildErrorReportPayload>

/** Builds what is sent. Only old entries of the log are left out where it would be too large. */
export function buildErrorReportPayload(
  input: Omit<ErrorReportInput, 'attachScreenshot'>,
  environment: ReturnType<typeof collectEnvironment>,
  screen: unknown,
  diagnostics: DiagnosticReport,
) {
  const { area, description, assistantAnalysis = '' } = input
  const clean = (text: string, length: number) => sanitize(text.trim(), text.length).slice(0, length).trim()
  const analysis = clean(assistantAnalysis, ERROR_REPORT_ANALYSIS_MAX)
  const payload = {
    area,
    description: clean(description, ERROR_REPORT_DESCRIPTION_MAX),
    ...(analysis && { assistantAnalysis: analysis }),
    environment,
    screen: sanitizeScreen(screen),
    diagnostics,
  }
  const others = bytesOf(payload) - bytesOf(diagnostics)
  payload.diagnostics = withinBudget(diagnostics, ERROR_REPORT_MAX_BYTES - others)
  if (bytesOf(payload) > ERROR_REPORT_MAX_BYTES) throw new Error('신고 내용이 너무 커서 보낼 수 없습니다.')
  return payload
}
