import { expect, test } from 'vitest'
import { HOUR } from '../../shared/base/time'
import { someBackend } from '../testing/fake-backend'
import { refusing } from '../testing/screen'
import { someReport } from '../testing/support'
import { stage } from '../testing/test-stage'

const boxOf = (label: string) => `document.querySelector('input[aria-label="${label}"]')`

test('a refused setting returns to what is stored, and stopping the start with the computer is asked about', async () => {
  const screen = await stage.open()
  await screen.press('앱 설정')
  await screen.press('밝게')
  await screen.press('밝게')
  await screen.holds(`document.documentElement.dataset.theme === 'light'`)
  expect(screen.calls('app.setSettings')).toEqual([[{ theme: 'light' }]])

  const start = '컴퓨터를 켜면 코벨라 자동 실행'
  await screen.press(start)
  await screen.press('취소')
  await screen.holds(`${boxOf(start)}.checked`)
  expect(screen.calls('app.setSettings')).toHaveLength(1)
  await screen.press(start)
  await screen.press('끄기')
  await screen.holds(`!${boxOf(start)}.checked`)
  await expect.poll(() => screen.calls('app.setSettings').at(-1)).toEqual([{ launchAtLogin: false }])

  screen.answer({ app: { setSettings: refusing('INVALID', '설정 형식이 올바르지 않습니다.') } })
  await screen.press('시스템 알림 표시')
  await screen.sees('설정 형식이 올바르지 않습니다.')
  await screen.holds(`${boxOf('시스템 알림 표시')}.checked`)
})

test('work that stands still is told on every page, and can be started again', async () => {
  const backend = someBackend()
  const screen = await stage.open({ backend })
  await screen.sees('절전 방지')
  const { diagnostics } = backend.support
  await screen.tell('diagnostics', 'onUpdated', {
    ...diagnostics,
    health: [{ area: 'smartstore', operation: 'confirm', failures24h: 1, paused: true }],
    pauseReasons: { 'smartstore.confirm': 'CONTRACT_CHANGED' },
  })
  await screen.sees('스마트스토어센터 화면이 바뀐 것 같습니다')
  screen.answer({ diagnostics: { resume: refusing('INTERNAL', '다시 시작하지 못했습니다.') } })
  const again = await screen.page.evaluate(
    `[...document.querySelectorAll('.problem-banner button')].find((one) => one.innerText === '다시 시작').ariaLabel`,
  )
  await screen.press(String(again))
  await screen.sees('다시 시작하지 못했습니다.')
  expect(screen.calls('diagnostics.resume')).toEqual([['smartstore.confirm']])
  await screen.press('자세히')
  await screen.sees('멈춤 · ')
  await screen.sees('확인이 필요한 항목 1개')

  // It stands still again before the page has shown that it went on.
  screen.answer({ diagnostics: { resume: () => {} } })
  await screen.press(String(again))
  await expect.poll(() => screen.calls('diagnostics.resume')).toHaveLength(2)
  await screen.holds(`!findControl(${JSON.stringify(again)}).disabled`)

  await screen.tell('diagnostics', 'onUpdated', {
    ...diagnostics,
    health: [],
    contractChecks: [{ area: 'smartstore', name: '주문 화면', ok: false }],
  })
  await screen.sees('스마트스토어센터 화면 점검에 실패했습니다')
  await screen.sees('확인이 필요한 항목 1개')
  await screen.tell('diagnostics', 'onUpdated', diagnostics)
  await screen.holds(`!document.querySelector('.problem-banner').checkVisibility()`)
  await screen.sees('모두 정상입니다')
})

test('a store that was logged in is read again, and says what has failed', async () => {
  const backend = someBackend()
  const collection = backend.orders.stores[0]
  if (collection) collection.state = 'logged-out'
  const screen = await stage.open({
    backend,
    handlers: { orders: { refreshStoreOrders: refusing('BUSY', '수집 중입니다.') } },
  })
  await screen.press('앱 설정')
  await screen.press('앱 상태 보기')
  await screen.press('달토끼상점 로그인')
  await screen.sees('수집 중입니다.')
  expect(screen.calls('inquiries.refresh')).toEqual([['store-1']])
})

test('a report is sent as it was shown; after a failure it can be saved', async () => {
  const screen = await stage.open({
    handlers: { errorReports: { send: refusing('NETWORK', '서버에 연결할 수 없습니다.') } },
  })
  await screen.press('앱 설정')
  await screen.press('오류 신고')
  // Enter in the text must write a line, not go on.
  await screen.type('오류 설명', '  123456789 \n')
  await screen.sees('9 / 2,000 · 1자 더 적어 주세요')
  await screen.press('다음')
  expect(screen.calls('errorReports.preview')).toEqual([])
  await screen.type('오류 설명', '0')
  await screen.press('스크린샷 첨부')
  await screen.press('다음')
  await screen.sees('아래는 실제 전송 내용입니다.')
  expect(screen.calls('errorReports.preview')).toMatchObject([[{ area: 'settings', attachScreenshot: true }]])
  expect(screen.calls('errorReports.begin')).toMatchObject([[{ page: 'app-settings', messages: [] }]])

  await screen.press('전송')
  await screen.sees('신고를 보내지 못했습니다. (서버에 연결할 수 없습니다.)')
  await screen.press('복사')
  await screen.sees('신고 내용을 복사했습니다.')
  screen.answer({
    errorReports: { send: () => ({ reportId: 'R1', screenshot: 'failed', reference: 'none' }) },
  })
  await screen.press('전송')
  await screen.sees('스크린샷은 올리지 못했습니다.')
  await screen.press('신고 내역 보기')
  await screen.sees('보낸 오류 신고가 없습니다.')
  await expect.poll(() => screen.calls('errorReports.discard')).toHaveLength(1)
})

test('an answer of the maker is counted until it is read, and can be answered', async () => {
  const backend = someBackend()
  backend.support.reports = [someReport()]
  const screen = await stage.open({ backend, stored: { 'kovela.errorReports.seen': '[1]' } })
  await screen.press('신고 내역 1')
  await screen.sees('새 답변')
  await screen.page.locator('.report-row').click()
  await screen.sees('어느 스토어의 주문인지')
  await screen.holds(`document.querySelector('.nav-item[title="신고 내역"]') !== null`)
  screen.answer({ errorReports: { reply: refusing('CLOSED', '종료된 신고입니다.') } })
  await screen.type('관리자에게 보낼 메시지', '달토끼상점입니다')
  await screen.press('보내기')
  await screen.sees('종료된 신고입니다.')
  // The text is still there, and the report was read again.
  await screen.holds(`document.querySelector('.reply-box textarea').value === '달토끼상점입니다'`)
  await expect.poll(() => screen.calls('errorReports.get')).toHaveLength(2)

  backend.support.reports = [someReport({ lastAdminMessageAt: Date.now() + HOUR })]
  await screen.press('← 신고 내역')
  await screen.sees('새 답변')
})
