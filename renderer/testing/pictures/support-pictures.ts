/*
 * Shows the app settings, the health details for support, and error reports from the first words
 * to the answer. `withReports` gives the list and the single report the same data, so the second
 * picture is one click further than the first. The health picture instead changes the diagnostics
 * of its backend in several places that have to tell one story. Neither of the paths for writing a
 * report sends it.
 */
import { MINUTE } from '../../../shared/base/time'
import { someBackend } from '../fake-backend'
import type { Picture } from './pictures'
import { someReport } from '../support'

/**
 * The first report keeps the sample's values, and the other two are given no time of an admin
 * message. This leaves the first as the one that can carry a new answer, which fits the count of 1
 * on the button.
 */
const withReports = () => {
  const backend = someBackend()
  backend.support.reports = [
    someReport(),
    someReport({
      reportId: 'R2',
      area: 'products',
      status: 'deployed',
      fixedVersion: '1.8.0',
      lastAdminMessageAt: undefined,
    }),
    someReport({ reportId: 'R3', area: 'other', status: 'received', lastAdminMessageAt: undefined }),
  ]
  return { backend }
}

export const supportPictures: Picture[] = [
  {
    name: 'app-settings',
    async go(screen) {
      await screen.press('앱 설정')
      await screen.sees('컴퓨터 절전 방지')
    },
  },
  {
    name: 'app-status',
    options: () => {
      const backend = someBackend({ stores: 40 })
      // This is the backend's own object and not a copy, so the changes below reach the page
      // through `backend`.
      const { diagnostics } = backend.support
      // Put at the front, so the failing operation comes before the entries that are already
      // there.
      diagnostics.health.unshift({
        area: 'smartstore',
        operation: 'confirm',
        failures24h: 3,
        lastFailureAt: Date.now() - 5 * MINUTE,
        lastCode: 'CONTRACT_CHANGED',
        paused: true,
      })
      // The key joins area and operation with a dot and must match the entry above. The code is
      // the same in all three places: the health entry, this reason and the log.
      diagnostics.pauseReasons['smartstore.confirm'] = 'CONTRACT_CHANGED'
      diagnostics.entries = [
        {
          ts: Date.now(),
          level: 'error',
          area: 'smartstore',
          operation: 'confirm',
          code: 'CONTRACT_CHANGED',
          message: '응답 형식이 다릅니다.',
        },
      ]
      for (const [index, state] of (['error', 'wrong-account', 'logged-out'] as const).entries()) {
        // Marks the collections at positions 0, 1 and 2 with one state each; a missing position is
        // skipped.
        const collection = backend.orders.stores[index]
        if (collection) collection.state = state
      }
      return { backend }
    },
    async go(screen) {
      await screen.press('자세히')
      // The second section lies inside the first, so the order of the two presses is fixed. Its
      // label begins with the same word and is written out in full to tell them apart.
      await screen.press('자세히 — 문제가 있을 때 지원용')
      await screen.sees('응답 형식이 다릅니다.')
    },
  },
  {
    name: 'error-report',
    async go(screen) {
      await screen.press('오류 신고')
      // Three characters are typed and the message asks for seven more, so the form wants at least
      // ten.
      await screen.type('오류 설명', '주문이')
      await screen.press('다음')
      await screen.sees('7자 더 적어 주세요')
    },
  },
  {
    name: 'error-report-preview',
    async go(screen) {
      await screen.press('오류 신고')
      // Long enough to pass the length check that stops the picture above, so the same button now
      // leads to the preview.
      await screen.type('오류 설명', '발주확인을 눌러도 주문이 남아 있습니다.')
      await screen.press('다음')
      await screen.sees('아래는 실제 전송 내용입니다.')
    },
  },
  {
    name: 'sent-reports',
    options: withReports,
    async go(screen) {
      await screen.press('신고 내역 1')
      await screen.sees('새 답변')
    },
  },
  {
    name: 'sent-report',
    options: withReports,
    async go(screen) {
      await screen.press('신고 내역 1')
      await screen.page.locator('.report-row').click()
      await screen.sees('어느 스토어의 주문인지')
    },
  },
]
