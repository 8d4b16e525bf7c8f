/*
 * Runs `SupplierLinks` on real files in a temporary folder, with a fake client whose purchases
 * live in an array that the tests share. The first tests cover manual marks: how they are grouped,
 * refused, saved and read again. The last one follows a link of three purchases with three
 * different outcomes, where the order of the mocked note updates matters.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { OrderLine } from '../../shared/orders/order-line'
import { someLine } from '../../shared/orders/some-line'
import type { OwnerclanOrder } from '../../shared/ownerclan/purchase-record'
import { fakeClock } from '../base/fake-clock'
import { SupplierLinks } from './supplier-links'

const clock = fakeClock()
let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'links-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

const line = (orderNo: string, productOrderNo: string, change: Partial<OrderLine> = {}) =>
  someLine({ orderNo, productOrderNo, orderedAt: clock.now(), ...change })

/**
 * A second shop in the same test reads the files that the first one wrote, as after a restart.
 */
function shop(lines: OrderLine[], purchases: OwnerclanOrder[] = []) {
  const updateOrderNotes = vi.fn(async (_token: string, key: string, { note }: { note: string }) => {
    const purchase = purchases.find((one) => one.key === key)
    if (purchase) purchase.note = note
  })
  const sheet = { receiverName: '김다솜', receiverTelNo1: '010-0000-1111' }
  const refresh = vi.fn<(storeId: string) => void>()
  const links = new SupplierLinks({
    clock,
    manualFile: join(folder, 'manual.json'),
    linksFile: join(folder, 'links.json'),
    client: {
      getToken: async () => 'token',
      // Hands out copies, so that a note changed later does not alter a list that was already
      // read.
      findOrders: async () => ({ orders: purchases.map((one) => ({ ...one })), truncated: false }),
      updateOrderNotes,
    },
    getStore: async (storeId) => ({ storeId, title: '', ownerclanUserName: 'a', ownerclanPassword: 'b' }),
    getSheet: () => sheet,
    getLines: () => lines,
    refresh,
    publish: () => {},
  })
  return { links, updateOrderNotes, refresh }
}

const records = (name: string) => JSON.parse(readFileSync(join(folder, name), 'utf8'))

test('lines that were ordered elsewhere are marked by order, and marked anew', () => {
  const lines = [line('1', '11'), line('1', '12'), line('2', '21')]
  const { links } = shop(lines)
  links.mark('s', ['11', '12', '21'], ' 도매시장 ')
  // Takes '12' out of the first record and gives it one of its own, so a line is never in two
  // records.
  links.mark('s', ['12'], '다른 곳')
  expect(records('manual.json')).toMatchObject([
    { orderNo: '1', productOrderNos: ['11'], memo: '도매시장' },
    { orderNo: '2', productOrderNos: ['21'], memo: '도매시장' },
    { orderNo: '1', productOrderNos: ['12'], memo: '다른 곳' },
  ])
  // '99' was never marked and is passed over without an error.
  links.unmark('s', ['11', '21', '99'])
  const later = shop(lines).links
  expect(lines.map((one) => later.manualOf(one)?.memo)).toEqual([undefined, '다른 곳', undefined])
})

test.each<[string, Partial<OrderLine>, string]>([
  ['a bought line', { ownerclan: { state: 'ordered', linkCount: 1 } }, ''],
  ['a claimed line', { section: 'claim' }, ''],
  ['a sent line', { productOrderStatus: 'DELIVERING' }, ''],
  ['a long memo', {}, 'x'.repeat(201)],
])('%s is not marked', (_, change, memo) => {
  const { links } = shop([line('1', '11', change)])
  expect(() => links.mark('s', ['11'], memo)).toThrow(expect.objectContaining({ code: 'SUPPLIER_INPUT' }))
  expect(links.hasManual('s', ['11'])).toBe(false)
})

test('a mark that cannot be saved is not made, and damaged records stop everything', () => {
  const { links } = shop([line('1', '11')])
  // Damages the file after `links` has read it, so only the next shop fails.
  writeFileSync(join(folder, 'manual.json'), '{"a":1}')
  expect(() => shop([])).toThrow(
    '직접 발주 기록을 읽지 못했습니다. 코벨라를 다시 시작하고, 계속되면 오류 신고를 보내세요.',
  )
  // The damaged file must not be overwritten with an empty list.
  expect(records('manual.json')).toEqual({ a: 1 })
  rmSync(folder, { recursive: true })
  // A file in place of the folder makes the next save fail.
  writeFileSync(folder, '')
  expect(() => links.mark('s', ['11'])).toThrow('발주·연결 기록을 저장하지 못했습니다.')
  expect(links.hasManual('s', ['11'])).toBe(false)
})

/**
 * The name and phone number match the sheet in `shop` apart from the hyphens, which makes these
 * purchases candidates for the order.
 */
const purchase = (key: string): OwnerclanOrder => ({
  key,
  status: 'paid',
  createdAt: clock.now(),
  shippingInfo: { recipient: { name: '김다솜', phoneNumber: '01000001111' } },
})

test('purchases are linked one by one, and a note that somebody else wrote stays', async () => {
  const purchases = [{ ...purchase('A'), note: '네이버' }, purchase('B'), purchase('C')]
  const { links, updateOrderNotes, refresh } = shop([line('1', '11')], purchases)
  // Runs for A. It writes A's note and, at the same time, one on B, so B no longer is what was
  // chosen.
  updateOrderNotes.mockImplementationOnce(async (_token, _key, { note }) => {
    Object.assign(purchases[0] ?? {}, { note })
    Object.assign(purchases[1] ?? {}, { note: '남의 메모' })
  })
  // Accepted, but not to be seen in the list.
  updateOrderNotes.mockImplementationOnce(async () => {})
  const linking = links.link('s', '1', ['A', 'B', 'C'])
  // The first link is still under way, and the same order cannot be linked twice at once.
  await expect(links.link('s', '1', ['A'])).rejects.toMatchObject({ code: 'OC_BUSY' })
  const { linked, failed } = await linking
  expect(linked).toEqual(['A'])
  expect(failed.map(({ purchaseId, reason }) => [purchaseId, reason.slice(0, 9)])).toEqual([
    ['B', '연결 조건이 바뀌'],
    ['C', '연결 요청 후 메'],
  ])
  // The order number was added behind A's own note, and B's foreign note was left alone.
  expect(purchases.map(({ note }) => note)).toEqual(['네이버 1', '남의 메모', undefined])
  expect(records('links.json')).toMatchObject([{ orderNo: '1', purchaseIds: ['A'] }])
  expect(refresh).toHaveBeenCalledOnce()
  // C would still do, so the message names A alone, but the whole request is refused.
  await expect(links.link('s', '1', ['C', 'A'])).rejects.toMatchObject({
    code: 'OC_LINK_INVALID',
    message: expect.stringContaining('선택한 OC 주문 A는'),
  })
  links.mark('s', ['11'])
  await expect(links.link('s', '1', ['C'])).rejects.toMatchObject({ code: 'OC_INPUT' })
})
