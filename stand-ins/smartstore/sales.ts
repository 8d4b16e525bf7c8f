import { DAY } from '../../shared/base/time'
import { type Call, Refusal, type Site, json } from '../server'
import { koreanDay } from '../korean-time'
import { channelOf } from './center-login'
import { holds, sends } from './demands'
import type { Order } from '../orders/order'
import type { OrderBook } from '../orders/order-book'
import { paidAmount } from './orders/rows'
import type { ProductBook } from './products/product-book'
import type { Visitor } from './sessions'

const LONGEST_DAYS = 60

const sum = (orders: readonly Order[]) => orders.reduce((total, order) => total + paidAmount(order), 0)

function periodOf(body: Record<string, unknown>) {
  const startDate = String(body.startDate)
  const endDate = String(body.endDate)
  const days = (Date.parse(endDate) - Date.parse(startDate)) / DAY + 1
  if (days >= 1 && days <= LONGEST_DAYS) return { startDate, endDate }
  throw new Refusal(json({ message: `조회 기간은 최대 ${LONGEST_DAYS}일입니다.` }, 400))
}

/** How often products were looked at. The first row counts the whole store. */
function visited(call: Call<Visitor>, book: ProductBook) {
  holds(call.body, {
    dimensionType: 'CHNL_PROD',
    dimensionKey: 'ALL',
    searchType: 'COUNT',
    interval: 'TOTAL',
    page: 0,
    size: 100,
    sortField: 'VISIT_COUNT',
    sortDirection: 'DESC',
  })
  periodOf(call.body)
  const most = book
    .of(channelOf(call).accountId)
    .filter(({ visits }) => visits > 0)
    .toSorted((a, b) => b.visits - a.visits)
  const row = (channelProductNo: string, visitCount: number) => ({
    dimension: { channelProductNo },
    visitCount,
  })
  const whole = most.reduce((total, { visits }) => total + visits, 0)
  const rows = most.map(({ channelNo, visits }) => row(String(channelNo), visits))
  return json({ metrics: [row('ALL', whole), ...rows].slice(0, 100), size: 100, totalCount: rows.length })
}

/** 판매분석: the sales up to yesterday. */
export function salesRoutes(center: Site<Visitor>, book: OrderBook, products: ProductBook) {
  center.on('GET /api/v1/seller-insight/store-analytics/filter', (call) => {
    holds(call.query, { reportType: 'SALES' })
    channelOf(call)
    return json({ aggregationYmd: koreanDay(call.time - DAY) })
  })

  center.on('POST /api/v1/seller-insight/store-analytics/metrics/query', (call) => {
    sends(call)
    if (call.body.reportType === 'VISIT') return visited(call, products)
    holds(call.body, {
      reportType: 'SALES',
      dimensionType: 'CATG1',
      dimensionKey: 'ALL',
      searchType: 'COUNT',
      interval: 'TOTAL',
      expandChannelProducts: false,
      startDate: undefined,
      endDate: undefined,
      page: undefined,
      size: 100,
    })
    const { accountId } = channelOf(call)
    const { startDate, endDate } = periodOf(call.body)
    const paid = book.of(accountId).filter(({ paidAt }) => {
      const day = paidAt === undefined ? '' : koreanDay(paidAt)
      return day >= startDate && day <= endDate && day < koreanDay(call.time)
    })
    const refunded = paid.filter(({ status }) => status === 'CANCELED' || status === 'RETURNED')
    const total = {
      dimension: { category1Id: 'ALL' },
      salesAmount: String(sum(paid)),
      refundAmount: String(sum(refunded)),
      netSalesAmount: String(sum(paid) - sum(refunded)),
      payCount: String(paid.length),
    }
    const metrics = paid.length === 0 || call.body.page !== 0 ? [] : [total]
    return json({ metrics, size: Number(call.body.size), totalCount: paid.length === 0 ? 0 : 1 })
  })
}
