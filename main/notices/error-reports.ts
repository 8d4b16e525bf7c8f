import type { AppWindow, Shell } from '../../platform/shell'
import type { Handlers } from '../../shared/bridge-contract'
import {
  ERROR_REPORT_MESSAGE_MAX,
  errorReportAreaLabels,
  type ErrorReportBegun,
  type ErrorReportInput,
  type ErrorReportPreview,
  type ErrorReportReceipt,
  type ReportImagePreview,
} from '../../shared/notices/error-report'
import type { KovelaApi } from '../account/kovela-api'
import { bytesOf, type DiagnosticReport } from '../diagnostics/incident-report'
import {
  buildErrorReportPayload,
  type collectEnvironment,
  type ErrorReportPayload,
  parseErrorReportInput,
} from './error-report-payload'

const IMAGE_LIMITS = { maxWidth: 1280, maxBytes: 250 * 1024 }
const LONGEST_CURSOR = 500

interface ErrorReportDraft {
  /** As the page has sent it; it is cleaned when the report is built. */
  screen: unknown
  screenshot?: Uint8Array
  reference?: Uint8Array
  frozen?: FrozenErrorReport
  sending?: boolean
}

/** Exactly what is sent. What the seller has read cannot change any more. */
interface FrozenErrorReport {
  payload: ErrorReportPayload
  display: string
  screenshot?: Uint8Array
  reference?: Uint8Array
}

interface ErrorReportsDeps {
  api: Pick<
    KovelaApi,
    | 'createErrorReport'
    | 'uploadErrorReportScreenshot'
    | 'uploadErrorReportReferenceImage'
    | 'listErrorReports'
    | 'getErrorReport'
    | 'postErrorReportMessage'
  >
  shell: Pick<Shell, 'encodeJpeg' | 'dialogs' | 'clipboard'>
  mainWindow: () => AppWindow | undefined
  environment: () => Promise<ReturnType<typeof collectEnvironment>>
  diagnostics: (summary: string) => DiagnosticReport
}

/** What the seller reports to the maker: one report at a time, shown as it is sent. */
export class ErrorReports {
  #draft: ErrorReportDraft | undefined

  constructor(private readonly deps: ErrorReportsDeps) {}

  readonly handlers: Handlers['errorReports'] = {
    begin: (screen) => this.#begin(screen),
    pickReference: () => this.#pickReference(),
    clearReference: () => {
      if (this.#draft) Object.assign(this.#draft, { reference: undefined, frozen: undefined })
    },
    preview: (input) => this.#preview(input),
    send: () => this.#send(),
    copy: () => this.deps.shell.clipboard.writeText(this.#frozen().display),
    save: async () => {
      const { display } = this.#frozen()
      await this.deps.shell.dialogs.saveFile({
        parent: this.deps.mainWindow(),
        title: '오류 신고 저장',
        name: 'kovela-error-report.json',
        content: display,
      })
    },
    discard: () => {
      if (!this.#draft?.sending) this.#draft = undefined
    },
    list: (cursor) => {
      const isValid = cursor === undefined || (typeof cursor === 'string' && cursor.length <= LONGEST_CURSOR)
      if (!isValid) throw new Error('목록을 읽을 수 없습니다.')
      return this.deps.api.listErrorReports(cursor)
    },
    get: (reportId) => this.deps.api.getErrorReport(checkedId(reportId)),
    reply: (reportId, written) => {
      const body = written.trim()
      if (body === '' || body.length > ERROR_REPORT_MESSAGE_MAX) {
        throw new Error(`메시지는 1자 이상 ${ERROR_REPORT_MESSAGE_MAX}자 이하로 입력하세요.`)
      }
      return this.deps.api.postErrorReportMessage(checkedId(reportId), body)
    },
  }

  /** The maker's support asks for a report; the seller is told afterwards. Returns its id. */
  readonly sendRequested = async (message: string): Promise<string> => {
    const description = `[관리자 요청 점검] ${message.trim()}`.trim()
    const { environment, diagnostics, api } = this.deps
    const payload = buildErrorReportPayload(
      { area: 'other', description },
      await environment(),
      {},
      diagnostics(description),
    )
    return (await api.createErrorReport(payload)).reportId
  }

  /**
   * A report that the assistant has written for the seller, who reads it before `submit` sends it: once, however often it
   * is called. After a failure it may be called again.
   */
  readonly prepareForAssistant = async (asked: ErrorReportInput) => {
    const input = { ...parseErrorReportInput(asked), assistantAnalysis: asked.assistantAnalysis }
    const screenshot = input.attachScreenshot ? (await this.#capture()).jpeg : undefined
    const frozen = await this.#freeze(input, { screen: { page: 'ai-assistant' }, screenshot })
    let sending: Promise<ErrorReportReceipt> | undefined
    const submit = () => {
      sending ??= this.#deliver(frozen).catch((error: unknown) => {
        sending = undefined
        throw error
      })
      return sending
    }
    return { display: frozen.display, summaryLines: summaryOf(frozen), submit }
  }

  async #begin(screen: unknown): Promise<ErrorReportBegun> {
    const draft: ErrorReportDraft = { screen }
    this.#draft = draft
    const { jpeg, failure } = await this.#capture()
    if (failure === 'too-large') {
      return { screenshotUnavailable: '스크린샷이 너무 커서 첨부할 수 없습니다.' }
    }
    if (jpeg === undefined) return { screenshotUnavailable: '화면을 캡처하지 못했습니다.' }
    draft.screenshot = jpeg
    return { screenshot: previewOf(jpeg) }
  }

  /** The main window as it is now. Empty when nobody can see it. */
  async #capture(): Promise<Partial<Awaited<ReturnType<Shell['encodeJpeg']>>>> {
    const window = this.deps.mainWindow()
    if (window === undefined || !window.isVisible() || window.isMinimized()) return {}
    const picture = await window.capture().catch(() => undefined)
    return picture === undefined ? {} : this.deps.shell.encodeJpeg(picture, IMAGE_LIMITS)
  }

  async #pickReference(): Promise<ReportImagePreview | undefined> {
    const draft = this.#open()
    const { shell, mainWindow } = this.deps
    const file = await shell.dialogs.openFile({
      parent: mainWindow(),
      title: '참고 이미지 선택',
      filters: [{ name: '이미지', extensions: ['png', 'jpg', 'jpeg'] }],
    })
    if (file === undefined) return undefined
    const { jpeg, failure } = await shell.encodeJpeg(file.bytes, IMAGE_LIMITS)
    // The dialog was closed, or opened anew, while the seller was choosing.
    if (draft !== this.#draft) return undefined
    if (failure === 'too-large') {
      throw new Error('이미지가 너무 커서 첨부할 수 없습니다. 더 작은 이미지를 골라 주세요.')
    }
    if (jpeg === undefined) {
      throw new Error('이미지를 읽지 못했습니다. PNG 또는 JPG 파일을 골라 주세요.')
    }
    Object.assign(draft, { reference: jpeg, frozen: undefined })
    return previewOf(jpeg)
  }

  async #preview(raw: unknown): Promise<ErrorReportPreview> {
    const draft = this.#open()
    const input = parseErrorReportInput(raw)
    draft.frozen = undefined
    draft.frozen = await this.#freeze(input, draft)
    const { payload, display, screenshot, reference } = draft.frozen
    return {
      json: display,
      bytes: bytesOf(payload),
      logEntries: payload.diagnostics.entries.length,
      healthRows: payload.diagnostics.health.length,
      contractChecks: payload.diagnostics.contractChecks.length,
      appVersion: payload.diagnostics.appVersion,
      platform: payload.diagnostics.platform,
      screenshot: screenshot && previewOf(screenshot),
      reference: reference && previewOf(reference),
    }
  }

  async #freeze(input: ErrorReportInput, draft: ErrorReportDraft): Promise<FrozenErrorReport> {
    const environment = await this.deps.environment()
    const { screen, screenshot, reference } = draft
    if (input.attachScreenshot && screenshot === undefined) {
      throw new Error('스크린샷을 첨부할 수 없습니다. 첨부를 끄고 다시 시도하세요.')
    }
    const diagnostics = this.deps.diagnostics(input.description)
    // A copy: what the seller reads is what is sent, whatever the application does meanwhile.
    const payload = structuredClone(buildErrorReportPayload(input, environment, screen, diagnostics))
    return {
      payload,
      display: JSON.stringify(payload, undefined, 2),
      screenshot: input.attachScreenshot ? screenshot : undefined,
      reference,
    }
  }

  async #send(): Promise<ErrorReportReceipt> {
    const frozen = this.#frozen()
    const draft = this.#open()
    if (draft.sending) throw new Error('이미 전송 중입니다.')
    draft.sending = true
    try {
      return await this.#deliver(frozen, () => {
        // It must not be sent a second time.
        if (this.#draft === draft) this.#draft = undefined
      })
    } finally {
      draft.sending = false
    }
  }

  async #deliver(frozen: FrozenErrorReport, accepted = () => {}): Promise<ErrorReportReceipt> {
    const { api } = this.deps
    const { reportId } = await api.createErrorReport(frozen.payload)
    accepted()
    const screenshot = await uploaded(frozen.screenshot, (data) =>
      api.uploadErrorReportScreenshot(reportId, data),
    )
    // After the other one: each changes the same record of the backend.
    const reference = await uploaded(frozen.reference, (data) =>
      api.uploadErrorReportReferenceImage(reportId, data),
    )
    return { reportId, screenshot, reference }
  }

  #open(): ErrorReportDraft {
    if (this.#draft === undefined) {
      throw new Error('신고 창을 닫았습니다. 오류 신고를 다시 눌러 주세요.')
    }
    return this.#draft
  }

  #frozen(): FrozenErrorReport {
    if (this.#draft?.frozen === undefined) throw new Error('먼저 전송 내용을 확인하세요.')
    return this.#draft.frozen
  }
}

/** The report stands without its pictures. */
async function uploaded(picture: Uint8Array | undefined, upload: (data: string) => Promise<unknown>) {
  if (picture === undefined) return 'none'
  try {
    await upload(Buffer.from(picture).toString('base64'))
    return 'uploaded'
  } catch {
    return 'failed'
  }
}

/** What the seller reads above the whole text. */
function summaryOf({ payload, screenshot }: FrozenErrorReport): string[] {
  const { area, description, assistantAnalysis, diagnostics } = payload
  const { entries, health, appVersion, platform } = diagnostics
  const analysis = assistantAnalysis
    ? `${assistantAnalysis.length}자 — 사용자 설명과 따로 '확인 전 추정'으로 전송`
    : '없음'
  return [
    `영역: ${errorReportAreaLabels[area]}`,
    `사용자 설명: ${description.length > 120 ? `${description.slice(0, 120)}…` : description}`,
    `AI 1차 분석: ${analysis}`,
    `진단 정보: 기록 ${entries.length}건 · 상태 ${health.length}개 · 앱 ${appVersion} (${platform})`,
    `스크린샷: ${screenshot ? '지금 코벨라 창 화면 첨부' : '첨부 안 함'}`,
    `전송 크기: ${Math.ceil(bytesOf(payload) / 1024)}KB`,
  ]
}

const previewOf = (jpeg: Uint8Array): ReportImagePreview => ({
  dataUrl: `data:image/jpeg;base64,${Buffer.from(jpeg).toString('base64')}`,
  bytes: jpeg.length,
})

function checkedId(value: unknown): string {
  if (typeof value === 'string' && /^[\w-]{8,64}$/.test(value)) return value
  throw new Error('신고를 찾을 수 없습니다.')
}
