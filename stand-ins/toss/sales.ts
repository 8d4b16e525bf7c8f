import { DAY } from '../../shared/base/time'
import { koreanDay } from '../korean-time'
import type { Order } from '../orders/order'
import type { OrderBook } from '../orders/order-book'
import type { Call, Site } from '../server'
import type { Account } from './accounts'
import { refuse, shopOf, success } from './envelope'

const INSIGHTS = '/api-public/v3/shopping-merchant/sales-insights'
const LONGEST_DAYS = 365

const sum = (orders: readonly Order[]) =>
  orders.reduce((total, { goods, quantity }) => total + goods.price * quantity, 0)

/** 매출 인사이트: the sales up to yesterday. */
export function salesRoutes(merchantApi: Site<Account>, book: OrderBook) {
  const soldIn = (call: Call<Account>) => {
    const { from = '', to = '' } = call.query
    const days = (Date.parse(to) - Date.parse(from)) / DAY + 1
    if (!(days >= 1 && days <= LONGEST_DAYS)) throw refuse('INVALID_PERIOD', '조회 기간을 확인해 주세요.')
    return book.of(String(shopOf(call).merchantId)).filter(({ paidAt }) => {
      const day = paidAt === undefined ? '' : koreanDay(paidAt)
      return day >= from && day <= to && day < koreanDay(call.time)
    })
  }

  merchantApi.on(`GET ${INSIGHTS}/data-freshness`, (call) => {
    shopOf(call)
    return success(`${koreanDay(call.time - DAY)}T23:00:00`)
  })

  merchantApi.on(`GET ${INSIGHTS}/summary`, (call) => {
    const sold = soldIn(call)
    const refunded = sold.filter(({ status }) => status === 'CANCELED' || status === 'RETURNED')
    return success({ gmv: sum(sold), refundAmount: sum(refunded), enmv: sum(sold) - sum(refunded) })
  })

  merchantApi.on(`GET ${INSIGHTS}/items`, (call) => {
    const { sort, size, nextCursor = '0' } = call.query
    // As at the center, other sizes find nothing.
    if (sort !== 'GMV' || size !== '20') return success({ items: [], paging: { nextCursor: null } })
    const options = new Map<string, Order[]>()
    for (const order of soldIn(call)) {
      const name = `${order.goods.code} ${order.option}`
      options.set(name, [...(options.get(name) ?? []), order])
    }
    const items = [...options.values()]
      .map((sold) => ({ gmv: sum(sold), orderCount: sold.length }))
      .toSorted((a, b) => b.gmv - a.gmv)
    const end = Number(nextCursor) + 20
    const next = end < items.length ? String(end) : null
    return success({ items: items.slice(end - 20, end), paging: { nextCursor: next } })
  })
}
