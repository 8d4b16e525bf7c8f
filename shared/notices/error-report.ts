/** What the seller reports to the maker, and what comes back. */

export const errorReportAreas = ['orders', 'products', 'inquiries', 'stores', 'settings', 'other'] as const
export type ErrorReportArea = (typeof errorReportAreas)[number]

export const errorReportAreaLabels: Record<ErrorReportArea, string> = {
  orders: '주문',
  products: '상품',
  inquiries: '문의',
  stores: '스토어',
  settings: '설정',
  other: '기타',
}

const errorReportStatuses = ['received', 'reviewing', 'need-info', 'answered', 'fixing', 'deployed'] as const
export type ErrorReportStatus = (typeof errorReportStatuses)[number]

export const errorReportStatusLabels: Record<ErrorReportStatus, string> = {
  received: '접수',
  reviewing: '검토중',
  'need-info': '추가 정보 요청',
  answered: '답변 완료',
  fixing: '수정중',
  deployed: '배포 완료',
}

export const ERROR_REPORT_DESCRIPTION_MIN = 10
export const ERROR_REPORT_DESCRIPTION_MAX = 2000
export const ERROR_REPORT_MESSAGE_MAX = 2000
export const ERROR_REPORT_ANALYSIS_MAX = 4000
/** The backend refuses reports above 350 KB. */
export const ERROR_REPORT_MAX_BYTES = 340 * 1024

export interface ErrorReportInput {
  area: ErrorReportArea
  description: string
  attachScreenshot: boolean
  /** A guess of the assistant, kept apart from the seller's words. */
  assistantAnalysis?: string
}

/** What was on the screen when the seller pressed the button. It holds no content of tables. */
export interface ReportScreenState {
  page: string
  market?: string
  tabs: string[]
  /** The chosen option of each list, by its label. */
  filters: Record<string, string>
  messages: string[]
  window: { width: number; height: number }
}

/** A JPEG for the page. */
export interface ReportImagePreview {
  dataUrl: string
  bytes: number
}

export type ErrorReportBegun = { screenshot: ReportImagePreview } | { screenshotUnavailable: string }

/** What will be sent, as the seller may read it. */
export interface ErrorReportPreview {
  json: string
  bytes: number
  logEntries: number
  healthRows: number
  contractChecks: number
  appVersion: string
  platform: string
  screenshot?: ReportImagePreview
  reference?: ReportImagePreview
}

type Upload = 'none' | 'uploaded' | 'failed'

export interface ErrorReportReceipt {
  reportId: string
  screenshot: Upload
  reference: Upload
}

export interface ErrorReportItem {
  reportId: string
  area: ErrorReportArea
  status: ErrorReportStatus
  createdAt: number
  updatedAt: number
  excerpt: string
  /** The version that has the fix. */
  fixedVersion?: string
  lastAdminMessageAt?: number
}

export interface ErrorReportRecord extends ErrorReportItem {
  description: string
  assistantAnalysis?: string
  hasScreenshot: boolean
  hasReferenceImage: boolean
  /** `admin` is the maker; anybody else is the seller. */
  messages: { author: string; createdAt: number; body: string }[]
}

export interface ErrorReportPage {
  items: ErrorReportItem[]
  cursor?: string | null
  hasMore?: boolean
}

/** The area that a report from this page is about, unless the seller says otherwise. */
export function areaForPage(page: string): ErrorReportArea {
  if (page === 'app-settings') return 'settings'
  return errorReportAreas.find((area) => area === page && area !== 'settings') ?? 'other'
}

export const hasNewAdminMessage = (
  { lastAdminMessageAt }: Pick<ErrorReportItem, 'lastAdminMessageAt'>,
  lastSeen = 0,
): boolean => lastAdminMessageAt !== undefined && lastAdminMessageAt > lastSeen

/** The maker takes no more messages on it. */
export const isClosedErrorReport = (status: ErrorReportStatus): boolean =>
  status === 'answered' || status === 'deployed'
