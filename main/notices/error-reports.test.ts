import { beforeEach, expect, test, vi } from 'vitest'
import { migrateAppSettings } from '../../shared/account/app-settings'
import { someLogEntries } from './some-log-entries'
import { bytesOf } from '../diagnostics/incident-report'
import { collectEnvironment, sanitizeScreen } from './error-report-payload'
import { ErrorReports } from './error-reports'

const input = { area: 'orders', description: '주문이 보이지 않아요. 010-1234-5678', attachScreenshot: true }
const jpeg = Uint8Array.of(0xff, 0xd8)
/** As much of something as is used here. */
// oxlint-disable-next-line typescript/no-unsafe-type-assertion, typescript/no-unnecessary-type-parameters
const part = <Whole>(some: object) => some as Whole

let sent: string[]
let api: Record<string, ReturnType<typeof vi.fn>>
let entries: number
beforeEach(() => {
  sent = []
  entries = 3
  const record = (name: string) =>
    vi.fn(async (...args: unknown[]) => {
      sent.push(`${name} ${typeof args[0] === 'string' ? args[0] : ''}`.trim())
      return { reportId: 'report-1' }
    })
  api = {
    createErrorReport: record('create'),
    uploadErrorReportScreenshot: record('screenshot'),
    uploadErrorReportReferenceImage: record('reference'),
    listErrorReports: record('list'),
    getErrorReport: record('get'),
    postErrorReportMessage: record('reply'),
  }
})

function reports(isVisible = true) {
  const settings = migrateAppSettings()
  settings.autoOrderStores = {
    secret: { enabled: true, minMarginRate: 10, enabledAt: 1 },
    other: { enabled: false, minMarginRate: 10, enabledAt: 1 },
  }
  const info = {
    version: '1.0.0',
    packaged: true,
    versions: { shell: '1', browser: '2', script: '3' },
    locale: 'ko',
  }
  const room = new ErrorReports({
    api: part(api),
    shell: {
      encodeJpeg: async (picture) => (picture.length === 0 ? { failure: 'unreadable' } : { jpeg }),
      dialogs: part({ openFile: async () => ({ name: 'a.png', bytes: jpeg }) }),
      clipboard: { writeText: async (text) => void sent.push(text), writeTable: async () => {} },
    },
    mainWindow: () =>
      part({ isVisible: () => isVisible, isMinimized: () => false, capture: async () => jpeg }),
    environment: async () =>
      collectEnvironment({
        app: part(info),
        userDataPath: '/nowhere',
        displays: [],
        update: { currentVersion: '1.0.0', status: 'dev', message: '' },
        settings,
        stores: [{ marketplace: 'naver', state: 'ok' }, { marketplace: 'naver' }],
      }),
    diagnostics: () => ({
      kind: 'manual',
      appVersion: '1.0.0',
      platform: 'linux-x64',
      entries: someLogEntries(entries),
      health: [],
      contractChecks: [],
      centerAssets: {},
    }),
  })
  return { ...room.handlers, prepareForAssistant: room.prepareForAssistant }
}

test('sends what the seller has read, once, and stands without its pictures', async () => {
  const handlers = reports()
  await expect(handlers.send()).rejects.toThrow('먼저 전송 내용을 확인하세요.')
  await handlers.begin({ page: 'orders', messages: ['전화 010-1234-5678'] })
  await handlers.pickReference()
  const { json, bytes } = await handlers.preview(input)
  expect(json).not.toContain('1234')
  expect(json).not.toContain('secret')
  expect(JSON.parse(json)).toMatchObject({
    environment: {
      disk: { unavailable: true },
      settings: { autoOrderStores: { enabled: 1, total: 2 } },
      stores: { total: 2, byMarketplace: { naver: { count: 2, states: { ok: 1, unknown: 1 } } } },
    },
  })
  api.createErrorReport?.mockRejectedValueOnce(new Error('offline'))
  await expect(handlers.send()).rejects.toThrow('offline')
  api.uploadErrorReportScreenshot?.mockRejectedValueOnce(new Error('413'))
  await handlers.discard()
  await handlers.begin({})
  await handlers.preview(input)
  const receipt = handlers.send()
  await expect(handlers.send()).rejects.toThrow('이미 전송 중입니다.')
  expect(await receipt).toEqual({ reportId: 'report-1', screenshot: 'failed', reference: 'none' })
  await expect(handlers.send()).rejects.toThrow('먼저 전송 내용을 확인하세요.')
  expect([sent, bytes > 500]).toEqual([['create'], true])
})

test('a picture chosen after the preview has to be read again', async () => {
  const handlers = reports()
  await handlers.begin({})
  await handlers.preview(input)
  await handlers.pickReference()
  await expect(handlers.send()).rejects.toThrow('먼저 전송 내용을 확인하세요.')
})

test('a large log loses its oldest entries but the first', async () => {
  const handlers = reports()
  entries = 900
  await handlers.begin({})
  const { json } = await handlers.preview(input)
  const payload = JSON.parse(json)
  expect(bytesOf(payload)).toBeLessThanOrEqual(340 * 1024)
  expect([payload.diagnostics.entries[0].ts, payload.diagnostics.entries.at(-1).ts]).toEqual([0, 899])
})

test.each([
  [{ ...input, area: 'mail' }, '신고 영역을 선택하세요.'],
  [{ ...input, description: '  아홉 글자예요  ' }, '설명은 10자 이상 2000자 이하로 입력하세요.'],
])('refuses %o', async (wrong, message) => {
  const handlers = reports()
  await handlers.begin({})
  await expect(handlers.preview(wrong)).rejects.toThrow(message)
})

test('the screen is cleaned, whatever the page sends', () => {
  const filters = Object.fromEntries(Array.from({ length: 25 }, (_, index) => [`필터 ${index}`, 'a']))
  const screen = sanitizeScreen({
    filters: { ' ': 'x', ...filters },
    window: { width: 25_000.6, height: -3 },
    tabs: 'no',
  })
  expect([Object.keys(screen.filters).length, screen.window, screen.tabs]).toEqual([
    19,
    { width: 20_000, height: 0 },
    [],
  ])
  expect(sanitizeScreen(null)).toMatchObject({ page: '', messages: [] })
})

test('what the assistant has written goes out once, however often it is sent, and is read before', async () => {
  const asked = { ...input, area: 'orders', assistantAnalysis: '송장 단계에서 멈춘 것으로 추정' } as const
  const { display, summaryLines, submit } = await reports().prepareForAssistant(asked)
  expect(sent).toEqual([])
  expect(JSON.parse(display)).toMatchObject({
    assistantAnalysis: asked.assistantAnalysis,
    screen: { page: 'ai-assistant' },
  })
  expect(summaryLines).toEqual([
    '영역: 주문',
    '사용자 설명: 주문이 보이지 않아요. [전화 삭제]',
    "AI 1차 분석: 17자 — 사용자 설명과 따로 '확인 전 추정'으로 전송",
    '진단 정보: 기록 3건 · 상태 0개 · 앱 1.0.0 (linux-x64)',
    '스크린샷: 지금 코벨라 창 화면 첨부',
    expect.stringMatching(/^전송 크기: \d+KB$/),
  ])
  api.createErrorReport?.mockRejectedValueOnce(new Error('offline'))
  await expect(submit()).rejects.toThrow('offline')
  const receipts = await Promise.all([submit(), submit()])
  expect(receipts[0]).toEqual({ reportId: 'report-1', screenshot: 'uploaded', reference: 'none' })
  expect(sent).toEqual(['create', 'screenshot report-1'])
})

test('the assistant hears that a hidden window gives no screenshot', async () => {
  const asked = { ...input, area: 'orders' } as const
  await expect(reports(false).prepareForAssistant(asked)).rejects.toThrow('스크린샷을 첨부할 수 없습니다.')
})
