import { z } from 'zod'
import { MINUTE } from '../../../shared/base/time'
import { formatKst } from '../../../shared/mcp/view-forms'
import {
  ERROR_REPORT_ANALYSIS_MAX,
  ERROR_REPORT_DESCRIPTION_MAX,
  ERROR_REPORT_DESCRIPTION_MIN,
  errorReportAreaLabels,
  errorReportAreas,
  type ErrorReportItem,
  type ErrorReportStatus,
  errorReportStatusLabels,
  isClosedErrorReport,
} from '../../../shared/notices/error-report'
import { messageOf } from '../../base/errors'
import type { McpDataSource, PreparedErrorReport } from '../data-source'
import { centerRead, type Tool, tool, type ToolUse } from '../tool-kit'

const DUPLICATE_MS = 10 * MINUTE
const LIST_LIMIT = 10
const SNIPPET_LENGTH = 200
/** The ids of the backend. */
const REPORT_ID = /^[0-7][0-9A-HJKMNP-TV-Z]{25}$/

const signedOut = { refusal: '코벨라 앱에 로그인해야 오류 신고를 보내거나 볼 수 있습니다.' }

const statusMeanings: Record<ErrorReportStatus, string> = {
  received: '접수됨 — 코벨라가 아직 보기 전입니다.',
  reviewing: '코벨라가 확인하고 있습니다.',
  'need-info': '코벨라가 추가 정보를 요청했습니다 — 앱 「신고 내역」에서 답할 수 있습니다.',
  answered: '코벨라가 답변했습니다(종료).',
  fixing: '코벨라가 원인을 조사·수정하고 있습니다.',
  deployed: '수정이 배포되었습니다(종료) — fixedVersion 이상으로 업데이트하면 반영됩니다.',
}

const submitArguments = {
  area: z
    .enum(errorReportAreas)
    .describe(errorReportAreas.map((area) => `${area}(${errorReportAreaLabels[area]})`).join(', ')),
  userDescription: z
    .string()
    .min(ERROR_REPORT_DESCRIPTION_MIN)
    .max(ERROR_REPORT_DESCRIPTION_MAX)
    .describe('사용자가 말한 증상. 언제, 어디서, 무엇이 안 되는지를 사용자의 말로 적습니다'),
  assistantAnalysis: z
    .string()
    .max(ERROR_REPORT_ANALYSIS_MAX)
    .optional()
    .describe(
      'AI 의 1차 분석. 근거(진단 코드·상태)와 추정을 나누어 적고 개인정보는 넣지 않습니다. 사용자 설명과 따로 확인 전 추정으로 보냅니다',
    ),
  attachScreenshot: z
    .boolean()
    .default(false)
    .describe('지금 코벨라 창 화면을 붙일지. 사용자가 원할 때만 true'),
}

type SubmitArguments = z.output<z.ZodObject<typeof submitArguments>>

/** Tells the maker what is wrong, in the seller's name, and reads what the maker answers. */
export const reportTools: Tool[] = [
  tool({
    name: 'submit_error_report',
    description:
      '사용자가 분명히 원할 때만 코벨라 팀에 오류 신고를 보냅니다. 앱의 오류 신고 창과 같은 진단 자료(고객 정보를 지운 기록과 환경)가 함께 갑니다. ' +
      '앱이 실제로 보낼 내용을 확인 창에 보여 주고, 사용자가 확인해야 보냅니다. 취소하면 아무것도 보내지 않습니다. ' +
      'userDescription 에는 사용자가 말한 증상만 적으세요. 지어내거나 분석을 섞지 말고, 증상을 듣지 못했으면 먼저 물어보세요. ' +
      'get_diagnostics 등으로 본 1차 분석은 assistantAnalysis 에 추정이라고 밝혀 적습니다. 같은 내용은 10분 안에 다시 보내지 않습니다.',
    hints: { readOnlyHint: false, destructiveHint: false, idempotentHint: false, openWorldHint: true },
    arguments: submitArguments,
    signedOut,
    run: submitOnce,
  }),
  tool({
    name: 'list_my_error_reports',
    description:
      '이 계정으로 보낸 오류 신고를 최신순으로 10건까지 봅니다. 상태, 영역, 시각, 수정된 버전, 코벨라가 마지막으로 답한 내용의 앞부분을 줍니다. 자세한 내용은 get_error_report 로 보세요.',
    hints: centerRead,
    arguments: {},
    signedOut,
    failure: '신고 목록을 읽지 못했습니다.',
    run: (_given, { source }) => listReports(source),
  }),
  tool({
    name: 'get_error_report',
    description:
      '신고 한 건의 상태, 수정된 버전, 사용자의 설명, AI 1차 분석, 코벨라와 주고받은 메시지를 봅니다. 답장은 사용자가 앱의 신고 내역 화면에서 직접 씁니다.',
    hints: centerRead,
    arguments: { reportId: z.string().describe('list_my_error_reports 가 준 reportId') },
    signedOut,
    failure: '신고를 읽지 못했습니다.',
    run: ({ reportId }, { source }) => readReport(source, reportId.trim()),
  }),
]

/** Sends a report unless the same one was sent just now, or still waits for the seller. */
async function submitOnce(given: SubmitArguments, { source, confirmWrite }: ToolUse) {
  if (confirmWrite === undefined) {
    throw new Error(
      '이 AI 연결에서는 확인 창을 띄울 수 없어 오류 신고를 보낼 수 없습니다. 코벨라 앱의 AI 도우미 대화나 「오류 신고」 버튼으로 보내 주세요.',
    )
  }
  const { sentReports, now } = source
  const key = given.userDescription.replaceAll(/\s+/g, ' ').trim()
  const known = sentReports.get(key)
  if (known?.reportId !== undefined && now() - known.at < DUPLICATE_MS) {
    throw new Error(
      `같은 내용의 신고를 10분 안에 이미 보냈습니다(신고 번호 ${known.reportId}). 진행 상황은 list_my_error_reports 로 확인하세요.`,
    )
  }
  if (known !== undefined && known.reportId === undefined) {
    throw new Error('같은 내용의 신고 확인 창이 이미 열려 있습니다.')
  }
  sentReports.set(key, { at: now() })
  let reportId: string | undefined
  try {
    const report = await prepared(given, source)
    if (!(await confirmWrite(questionAbout(report, given.attachScreenshot)))) {
      return { submitted: false, message: '사용자가 취소했습니다' }
    }
    const receipt = await report.submit().catch((error: unknown) => {
      throw new Error(`신고를 보내지 못했습니다: ${messageOf(error, '알 수 없는 오류')}`)
    })
    reportId = receipt.reportId
    return {
      submitted: true,
      reportId,
      message: '신고가 접수되었습니다. 코벨라 앱 「신고 내역」에서 진행 상황과 답변을 볼 수 있습니다.',
      ...(receipt.screenshot === 'failed' && {
        screenshot: '스크린샷은 올리지 못했습니다. 신고 내용은 정상으로 접수되었습니다.',
      }),
    }
  } finally {
    // What was cancelled or has failed may be asked for again at once.
    if (reportId === undefined) sentReports.delete(key)
    else sentReports.set(key, { at: now(), reportId })
  }
}

async function prepared(given: SubmitArguments, source: McpDataSource): Promise<PreparedErrorReport> {
  const { area, userDescription: description, attachScreenshot } = given
  const assistantAnalysis = given.assistantAnalysis?.trim() || undefined
  try {
    return await source.prepareErrorReport({ area, description, assistantAnalysis, attachScreenshot })
  } catch (error) {
    throw new Error(messageOf(error, '신고 내용을 만들지 못했습니다.'), { cause: error })
  }
}

const questionAbout = ({ summaryLines, display }: PreparedErrorReport, withScreenshot: boolean) => ({
  tool: 'submit_error_report',
  title: '오류 신고 보내기',
  lines: summaryLines,
  detail: display,
  warning: `아래는 코벨라에 보낼 실제 내용입니다. ${
    withScreenshot
      ? '스크린샷에는 지금 코벨라 창 화면이 그대로 담깁니다 — 고객 이름·전화·주소가 보이면 취소하세요.'
      : 'AI 1차 분석은 사용자 설명과 따로 확인 전 추정으로 표시됩니다.'
  }`,
})

const ofMaker = ({ author }: { author: string }) => author === 'admin'

async function listReports({ errorReports, errorReport }: McpDataSource) {
  const latest = (await errorReports())
    .toSorted((one, other) => other.createdAt - one.createdAt)
    .slice(0, LIST_LIMIT)
  const replyOf = async ({ reportId, lastAdminMessageAt }: ErrorReportItem) => {
    if (lastAdminMessageAt === undefined) return undefined
    // The list stands without the reply.
    const record = await errorReport(reportId).catch(() => undefined)
    const reply = record?.messages.findLast(ofMaker)
    return reply && { at: formatKst(reply.createdAt), snippet: shortened(reply.body) }
  }
  const reports = await Promise.all(
    latest.map(async (report) => ({
      ...stateOf(report),
      excerpt: report.excerpt,
      lastKovelaReply: await replyOf(report),
    })),
  )
  return { count: reports.length, reports }
}

async function readReport({ errorReport }: McpDataSource, reportId: string) {
  if (!REPORT_ID.test(reportId)) {
    throw new Error('신고 번호 형식이 아닙니다. list_my_error_reports 의 reportId 를 쓰세요.')
  }
  const report = await errorReport(reportId)
  return {
    ...stateOf(report),
    closed: isClosedErrorReport(report.status),
    userDescription: report.description,
    assistantAnalysis: report.assistantAnalysis,
    attachments: { screenshot: report.hasScreenshot, referenceImage: report.hasReferenceImage },
    messages: report.messages.map((message) => ({
      from: ofMaker(message) ? '코벨라' : '나',
      at: formatKst(message.createdAt),
      body: message.body,
    })),
  }
}

/** The backend may have areas and statuses that this version does not know. They are told as they are. */
const stateOf = ({ reportId, area, status, createdAt, updatedAt, fixedVersion }: ErrorReportItem) => ({
  reportId,
  area: errorReportAreaLabels[area] ?? area,
  status,
  statusLabel: errorReportStatusLabels[status] ?? status,
  statusMeaning: statusMeanings[status],
  createdAt: formatKst(createdAt),
  updatedAt: formatKst(updatedAt),
  fixedVersion,
})

const shortened = (text: string) =>
  text.length > SNIPPET_LENGTH ? `${text.slice(0, SNIPPET_LENGTH)}…` : text
