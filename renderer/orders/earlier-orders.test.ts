import { expect, test } from 'vitest'
import { someBackend } from '../testing/fake-backend'
import { stage } from '../testing/test-stage'

test('orders of a store that cannot be read now stay in sight and in the counts, but nothing is done with them', async () => {
  const backend = someBackend()
  const screen = await stage.open({ backend })
  const counts = `[...document.querySelectorAll('.work-chips strong, .nav [aria-current] .count')]
    .map((one) => one.innerText).join(' ')`
  await screen.sees('성춘향')
  const before = await screen.page.evaluate(counts)

  const readAt = new Date(2026, 2, 9, 14, 5).getTime()
  const { orders, stores } = backend.orders
  backend.orders = {
    ...backend.orders,
    orders: [],
    earlier: orders,
    stores: stores.map((store) => ({ ...store, state: 'error', readAt })),
  }
  await screen.tell('orders', 'onUpdated', backend.orders)
  await screen.sees('03-09 14:05에 읽은 상태')
  expect(await screen.page.evaluate(counts)).toBe(before)
  const controls = `document.querySelectorAll('.order-row :is(.progress, .info) button, .order-row .tick input:enabled')`
  expect(await screen.page.evaluate(`${controls}.length`)).toBe(0)
  await screen.press('전체 선택')
  expect(await screen.page.evaluate(`document.querySelector('.bulk-bar')?.hidden`)).toBe(true)
  await screen.page.click('.order-row .name')
  await screen.sees('지금은 스토어를 읽지 못합니다.')

  const never = stores.map((store) => ({ ...store, state: 'error' as const, readAt: undefined }))
  await screen.tell('orders', 'onUpdated', { ...backend.orders, earlier: [], stores: never })
  await screen.holds(`document.querySelector('.work-chips strong').innerText === '—'`)
})
