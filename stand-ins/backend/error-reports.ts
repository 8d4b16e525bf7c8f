/*
 * Takes error reports from a seller, keeps them in the account, and lets a conversation grow on
 * each. A report is created without images; these follow in requests of their own, under the id
 * that the first reply gives. Lists carry short summaries, a single report its messages too. The
 * `answer-reports` event plays the maker's side, and the status it sets decides whether the seller
 * may still write.
 */
import { randomBytes } from 'node:crypto'
import { ERROR_REPORT_ANALYSIS_MAX, errorReportAreas } from '../../shared/notices/error-report'
import { type Call, json, noContent } from '../server'
import { type Account, type BackendSite, accountOf, areTexts, pageOf, refusal } from './account'

const STATUSES = ['received', 'reviewing', 'need-info', 'answered', 'fixing', 'deployed'] as const

export interface ErrorReport {
  reportId: string
  area: string
  status: string
  createdAt: number
  updatedAt: number
  description: string
  assistantAnalysis?: string
  fixedVersion?: string
  lastAdminMessageAt?: number
  messages: { author: 'admin' | 'user'; createdAt: number; body: string }[]
  /** As it was sent. */
  payload: Record<string, unknown>
  screenshot?: string
  referenceImage?: string
}

const LARGEST = 350 * 1024
/**
 * 32 digits in the order of their character codes, so that ids sort as text just as their numbers
 * do.
 */
const DIGITS = '0123456789ABCDEFGHJKMNPQRSTVWXYZ'

/** 26 characters that sort by time. */
function reportIdAt(time: number): string {
  // Five bits make a digit, the highest first: 33 in two digits is `11`, as 33 = 1 × 32 + 1. It
  // takes BigInt because shifts of plain numbers work on 32 bits only.
  const digits = (value: bigint, length: number) =>
    Array.from({ length }, (_, place) => DIGITS[Number((value >> BigInt(5 * (length - 1 - place))) & 31n)])
  // 10 bytes are 80 bits, just enough for the 16 digits below. Ids of the same millisecond
  // therefore come in random order.
  const random = BigInt(`0x${randomBytes(10).toString('hex')}`)
  return [...digits(BigInt(time), 10), ...digits(random, 16)].join('')
}

const summary = ({ reportId, area, status, createdAt, updatedAt, ...report }: ErrorReport) => ({
  reportId,
  area,
  status,
  createdAt,
  updatedAt,
  excerpt: report.description.slice(0, 80),
  fixedVersion: report.fixedVersion,
  lastAdminMessageAt: report.lastAdminMessageAt,
})

/**
 * Tells only whether there are images, without their data.
 */
const detail = (report: ErrorReport) => ({
  ...summary(report),
  description: report.description,
  assistantAnalysis: report.assistantAnalysis,
  hasScreenshot: report.screenshot !== undefined,
  hasReferenceImage: report.referenceImage !== undefined,
  messages: report.messages,
})

/**
 * Looks only among the sender's own reports, so the id of another account's report gives 404.
 */
function reportOf(call: Call<Account, unknown>): ErrorReport {
  const report = accountOf(call).errorReports.find(({ reportId }) => reportId === call.params.id)
  if (!report) throw refusal(404, 'REPORT_NOT_FOUND', '신고를 찾을 수 없습니다.')
  return report
}

interface Image {
  contentType: string
  data: string
}

function imageIn({ body: { contentType, data } }: Call<Account, Image>): string {
  if (contentType === 'image/jpeg' && areTexts(data)) return data
  throw refusal(400, 'IMAGE_INVALID', '이미지를 확인하세요.')
}

export function errorReportRoutes(site: BackendSite, accounts: readonly Account[], now: () => number) {
  site.on<{ area: string; description: string; assistantAnalysis?: string }>(
    'POST /error-reports',
    (call) => {
      const { errorReports } = accountOf(call)
      if (call.bytes.length > LARGEST) throw refusal(413, 'REPORT_TOO_LARGE', '신고 내용이 너무 큽니다.')
      const { area, description, assistantAnalysis } = call.body
      const isKnown = errorReportAreas.some((known) => known === area)
      const isTooLong = (assistantAnalysis?.length ?? 0) > ERROR_REPORT_ANALYSIS_MAX
      if (!isKnown || !description || isTooLong)
        throw refusal(400, 'REPORT_INVALID', '신고 내용을 확인하세요.')
      const time = now()
      const report: ErrorReport = {
        reportId: reportIdAt(time),
        area,
        status: 'received',
        createdAt: time,
        updatedAt: time,
        description,
        ...(assistantAnalysis !== undefined && { assistantAnalysis }),
        messages: [],
        payload: call.body,
      }
      errorReports.unshift(report)
      return json({ reportId: report.reportId })
    },
  )

  site.on<Image>('PUT /error-reports/:id/screenshot', (call) => {
    // The report is looked up before the image is checked, so an unknown id gives 404 even with a
    // bad image. A second upload replaces the first.
    reportOf(call).screenshot = imageIn(call)
    return noContent()
  })

  site.on<Image>('PUT /error-reports/:id/reference-image', (call) => {
    reportOf(call).referenceImage = imageIn(call)
    return noContent()
  })

  site.on('GET /error-reports', (call) => {
    // With 150 reports and no limit given, the first page has 100 and the cursor `100`, the next
    // has 50 and the cursor null.
    const page = pageOf(accountOf(call).errorReports, call.query)
    return json({ ...page, items: page.items.map(summary) })
  })

  site.on('GET /error-reports/:id', (call) => json(detail(reportOf(call))))

  site.on<{ body: string }>('POST /error-reports/:id/messages', (call) => {
    const report = reportOf(call)
    // `answered` is also what the event below sets by default, so after a plain answer the seller
    // can no longer write.
    if (report.status === 'answered' || report.status === 'deployed') {
      throw refusal(409, 'REPORT_CLOSED', '종료된 신고에는 메시지를 보낼 수 없습니다.')
    }
    if (!areTexts(call.body.body)) throw refusal(400, 'MESSAGE_INVALID', '메시지를 입력하세요.')
    report.updatedAt = now()
    report.messages.push({ author: 'user', createdAt: report.updatedAt, body: call.body.body })
    return json(detail(report))
  })

  site.event('answer-reports', {
    title: `The maker answers the newest error report (${STATUSES.join(', ')})`,
    fields: ['status', 'body'],
    run({ status = '', body = '' }) {
      const time = now()
      // Takes the first report of each account, which is the newest because new ones are put in
      // front; an account without reports gives undefined.
      for (const [report] of accounts.map(({ errorReports }) => errorReports)) {
        if (!report) continue
        report.messages.push({ author: 'admin', createdAt: time, body: body || '확인했습니다. 고맙습니다.' })
        Object.assign(report, { status: status || 'answered', updatedAt: time, lastAdminMessageAt: time })
      }
    },
  })
}
