import { randomUUID } from 'node:crypto'
import type { ServerNotification } from '../../shared/notices/server-notification'
import { json } from '../server'
import { type Account, type BackendSite, accountOf, pageOf } from './account'

/** The supplier's notices about a product, which the application applies to the stores. */
const SUPPLIER_NOTICES = new Map([
  ['product.soldout', { title: '상품 품절', ocStatus: 'soldout' }],
  ['product.discontinued', { title: '상품 단종', ocStatus: 'discontinued' }],
  ['product.price', { title: '상품 가격 변경', ocStatus: 'available' }],
  ['product.restocked', { title: '상품 재입고', ocStatus: 'available' }],
])

export function notificationRoutes(site: BackendSite, accounts: readonly Account[], now: () => number) {
  site.on('GET /notifications', (call) => {
    const since = Number(call.query.since ?? 0)
    const until = Number(call.query.until ?? now())
    const inTime = accountOf(call).notifications.filter(
      ({ createdAt }) => createdAt >= since && createdAt <= until,
    )
    return json(pageOf(inTime, call.query))
  })

  const tell = (notice: Omit<ServerNotification, 'notificationId' | 'createdAt'>) => {
    const notification = { notificationId: randomUUID(), createdAt: now(), ...notice }
    for (const account of accounts) account.notifications.push(notification)
    return notification
  }

  site.event('supplier-notice', {
    title: 'The supplier reports a product (product.soldout, .discontinued, .price, .restocked)',
    fields: ['type', 'itemKey', 'productName'],
    run({ type = '', itemKey = '', productName = '' }) {
      const kind = type || 'product.soldout'
      const { title, ocStatus } = SUPPLIER_NOTICES.get(kind) ?? { title: kind, ocStatus: 'available' }
      const name = productName || '접이식 캠핑 의자'
      return tell({
        handler: 'system',
        type: kind,
        title,
        body: name,
        payload: { itemKey: itemKey || 'W0A1B2C', productName: name, ocStatus, soldOutOptions: [] },
      })
    },
  })

  site.event('notice', {
    title: 'The maker sends the sellers a notice',
    fields: ['title', 'body'],
    run: ({ title = '', body = '' }) =>
      tell({ handler: 'human', type: 'announcement', title: title || '서비스 점검 안내', body }),
  })
}
