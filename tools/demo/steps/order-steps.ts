import type { OrdersSnapshot } from '../../../shared/orders/snapshot'
import { workGroups } from '../../../shared/orders/workboard'
import { stores } from '../../../stand-ins/seed'
import { PATIENCE_MS, until } from '../../until'
import { ask } from '../ask'
import { clickOn } from '../page-actions'
import type { Demo, Step } from './step'

/** Both belong to the account that an earlier step has logged in. */
const [living, camping] = stores
/** Long, because requests to the center are paced and another collection may be running. */
const COLLECTED_MS = 2 * PATIENCE_MS

export const snapshotOf = ({ application }: Pick<Demo, 'application'>) =>
  ask<OrdersSnapshot>(application, 'orders.get()')

type OnApplication = Pick<Demo, 'application'>

/** Requests a collection as the page does, and waits for the end of one that began after the request. */
export const collect = (demo: OnApplication, request: string): Promise<OrdersSnapshot> =>
  collected(demo, request, ({ collectedAt }) => collectedAt)

/** The same for one store. Others may be collected by themselves meanwhile, and only its own row tells. */
export const collectStore = (
  demo: OnApplication,
  storeId: string,
  patienceMs?: number,
): Promise<OrdersSnapshot> =>
  collected(
    demo,
    `orders.refreshStoreOrders(${JSON.stringify(storeId)})`,
    ({ stores: rows }) => rows.find((row) => row.storeId === storeId)?.collectedAt,
    patienceMs,
  )

async function collected(
  demo: OnApplication,
  request: string,
  timeOf: (snapshot: OrdersSnapshot) => number | undefined,
  patienceMs = COLLECTED_MS,
): Promise<OrdersSnapshot> {
  await until(async () => !(await snapshotOf(demo)).running, 'no collection is under way', patienceMs)
  const before = timeOf(await snapshotOf(demo))
  await ask(demo.application, request)
  const ended = async () => {
    const snapshot = await snapshotOf(demo)
    return !snapshot.running && timeOf(snapshot) !== before
  }
  await until(ended, 'the orders are collected', patienceMs)
  return snapshotOf(demo)
}

export const orderSteps: readonly Step[] = [
  {
    name: 'orders-collected',
    async run(demo) {
      const { orders, stores: rows } = await collect(demo, 'orders.refresh()')
      for (const { storeId, naverAccountId } of [living, camping]) {
        const found = orders.filter((line) => line.storeId === storeId).length
        const there = demo.standIns.smartstore.orders.of(naverAccountId).length
        const { state, message } = rows.find((row) => row.storeId === storeId) ?? {}
        if (found !== there) throw new Error(`${found} of ${there} orders: ${state} ${message ?? ''}`)
      }
      return orders.length
    },
  },
  {
    name: 'board-shown',
    async run(demo) {
      const { application, picture } = demo
      const { orders } = await snapshotOf(demo)
      const there = new Set(orders.map(({ storeId, orderNo }) => `${storeId} ${orderNo}`)).size
      await application.page(`document.querySelector('.nav-item').click()`)
      const all = `Number(document.querySelector('.status-counters button:last-child strong').textContent)`
      await until(async () => (await application.page(all)) === there, `the board counts ${there} orders`)
      // The first start's question and the notification centre may cover the page.
      await application.page(clickOn('취소'))
      await application.page(clickOn('닫기'))
      for (const theme of ['dark', 'light']) {
        await application.page(`document.documentElement.dataset.theme = '${theme}'`)
        await application.page('new Promise((resolve) => setTimeout(resolve, 300))')
        await picture(`board-${theme}`)
      }
      const rows = 'Number(document.querySelector(".order-table table").ariaRowCount) - 1'
      const [work, listed] = [workGroups(orders).length, await application.page<number>(rows)]
      if (work === 0 || listed !== work) throw new Error(`It lists ${listed} of ${work} orders with work`)
      return listed
    },
  },
  {
    name: 'buyer-cancels-appears',
    async run(demo) {
      const waiting = (await snapshotOf(demo)).orders.find(({ category }) => category === '발송대기')
      if (waiting === undefined) throw new Error('No order waits to be sent')
      const { storeId, productOrderNo } = waiting
      demo.standIns.smartstore.center.events.get('buyer-cancels')?.run({ productOrderNo })
      const { orders } = await collectStore(demo, storeId)
      const { category } = orders.find((line) => line.productOrderNo === productOrderNo) ?? {}
      if (category !== '취소요청') throw new Error(`It shows as ${category}`)
      return category
    },
  },
]
