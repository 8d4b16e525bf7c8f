import type { InboxSnapshot } from '../../../shared/notices/notice-record'
import { stores } from '../../../stand-ins/seed'
import { PATIENCE_MS, until } from '../../until'
import { ask } from '../ask'
import { collectStore } from './order-steps'
import { press, sees } from '../page-actions'
import type { Step } from './step'

const titles = async (application: Parameters<typeof ask>[0]) =>
  (await ask<InboxSnapshot>(application, 'notifications.get()')).notifications.map(({ title }) => title)

export const noticeSteps: readonly Step[] = [
  {
    name: 'notice-appears',
    async run({ application, standIns, picture }) {
      const title = '서비스 점검 안내'
      standIns.backend.trigger('notice', { title })
      await ask(application, 'notifications.refresh()')
      await until(async () => (await titles(application)).includes(title), 'the notice is listed')
      await picture('notice-appears')
      return title
    },
  },
  {
    name: 'phone-notice-sent',
    async run(demo) {
      const { application, standIns } = demo
      const [{ storeId, naverAccountId }] = stores
      await ask(application, `app.setSettings({ orderKakaoNotify: 'all' })`)
      standIns.smartstore.center.events.get('new-order')?.run({ accountId: naverAccountId })
      await collectStore(demo, storeId)
      const isSent = () =>
        standIns.backend.account.kakao.sent.some(
          (event) => event.event === 'new_orders' && event.storeId === storeId,
        )
      // Messages are sent once a minute.
      await until(isSent, 'the message is sent', 2 * PATIENCE_MS)
      return '새 주문'
    },
  },
  {
    name: 'error-report-answered',
    async run({ application, standIns, picture }) {
      const description = '발주확인을 눌러도 주문이 신규 주문에 남아 있습니다.'
      const answer = '어느 스토어의 주문인지 알려 주세요.'
      await press(application, '오류 신고')
      await sees(application, '참고 이미지 추가')
      await application.page(`(() => {
        const field = document.querySelector('dialog[open] textarea')
        field.value = ${JSON.stringify(description)}
        field.dispatchEvent(new Event('input', { bubbles: true }))
      })()`)
      await picture('error-report')
      await press(application, '다음')
      await sees(application, '아래는 실제 전송 내용입니다.')
      await press(application, '전송')
      await sees(application, '신고가 접수되었습니다.')
      standIns.backend.trigger('answer-reports', { status: 'need-info', body: answer })
      await press(application, '신고 내역 보기')
      await sees(application, '새 답변')
      await application.page(`document.querySelector('.report-row').click()`)
      await sees(application, answer)
      await picture('error-report-answered')
      await application.page(`document.querySelector('.nav-item').click()`)
      return answer
    },
  },
]
