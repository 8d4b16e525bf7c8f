import type { InboxSnapshot } from '../../shared/notices/notice-record'
import { stores } from '../../stand-ins/seed'
import { PATIENCE_MS, until } from '../until'
import { ask } from './ask'
import { collect } from './order-steps'
import type { Step } from './steps'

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
      // Set before the order is made, so that the collection which finds the order already runs
      // with it.
      await ask(application, `app.setSettings({ orderKakaoNotify: 'all' })`)
      standIns.smartstore.center.events.get('new-order')?.run({ accountId: naverAccountId })
      await collect(demo, `orders.refreshStoreOrders(${JSON.stringify(storeId)})`)
      // Event and store must both match, so a message about something else or from another store
      // does not count.
      const isSent = () =>
        standIns.backend.account.kakao.sent.some(
          (event) => event.event === 'new_orders' && event.storeId === storeId,
        )
      // Messages are sent once a minute.
      await until(isSent, 'the message is sent', 2 * PATIENCE_MS)
      return '새 주문'
    },
  },
]
