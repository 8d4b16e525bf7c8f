import { expect, test } from 'vitest'
import { boughtBefore, pressStep } from '../../testing/pictures/action-pictures'
import { someBackend } from '../../testing/fake-backend'
import { alikePreview, done, obligingActions, refused, somePreview } from '../../testing/order-actions'
import type { Screen } from '../../testing/screen'
import { stage } from '../../testing/test-stage'

const isOpen = (screen: Screen) => screen.page.evaluate(`document.querySelector('dialog[open]') !== null`)
const isDisabled = (screen: Screen, label: string) => screen.page.evaluate(`findControl('${label}').disabled`)
const method = (screen: Screen) =>
  screen.page.evaluate(
    `document.querySelector('.methods :checked')?.closest('label').querySelector('strong').innerText`,
  )
/** The button rests for a moment after the dialog has turned to buying by itself. */
async function buy(screen: Screen) {
  await screen.holds(`findControl('OC 발주')?.disabled === false`)
  await screen.press('OC 발주')
}
/** What the seller has confirmed with each purchase. */
const confirmed = (screen: Screen) =>
  screen.calls('actions.placeOwnerclanOrder').map(([, , , options]) => options)

/** A page that learns what a purchase costs when `answer` is called. */
async function withLateCost() {
  let answer = () => {}
  const previewOwnerclanOrder = () =>
    new Promise<ReturnType<typeof done<typeof somePreview>>>((resolve) => {
      answer = () => resolve(done(somePreview))
    })
  const screen = await stage.open({ handlers: { actions: { previewOwnerclanOrder } } })
  return { screen, answer: () => answer() }
}

test('a preview never turns a note about another shop into a purchase', async () => {
  const { screen, answer } = await withLateCost()
  await pressStep(screen, '허생', 'OC 발주')
  await screen.press('외부에서 직접 발주')
  await screen.type('직접 발주 메모', '쿠팡')
  answer()
  await screen.sees('원가 54,300원 · 마진 14,320원')
  expect(await method(screen)).toBe('외부에서 직접 발주')
  await screen.page.keyboard.press('Enter')
  await screen.sees('직접 발주로 표시했습니다')
  expect(screen.calls('actions.markSupplierOrdered')).toEqual([['store-1', [expect.any(String)], '쿠팡']])
  expect(screen.calls('actions.placeOwnerclanOrder')).toEqual([])

  // Untouched, the dialog offers the purchase as soon as it is known to be possible.
  await pressStep(screen, '허생', 'OC 발주')
  await expect.poll(() => screen.calls('actions.previewOwnerclanOrder').length).toBe(2)
  answer()
  await buy(screen)
  await screen.sees('OC 발주 완료')
  expect(confirmed(screen)).toEqual([{ confirmDuplicate: false, confirmUncertain: false }])
})

test('without a decision nothing is marked as bought, and nothing is bought a moment too soon', async () => {
  const { screen, answer } = await withLateCost()
  await pressStep(screen, '허생', 'OC 발주')
  await expect.poll(() => screen.calls('actions.previewOwnerclanOrder').length).toBe(1)
  await screen.page.keyboard.press('Enter')
  expect([await isDisabled(screen, 'OC 발주'), await method(screen)]).toEqual([true, undefined])
  answer()
  await screen.sees('원가 54,300원')
  await screen.press('OC 발주')
  await screen.holds(`!findControl('OC 발주').disabled`)
  expect(screen.calls('actions.markSupplierOrdered')).toEqual([])
  expect(screen.calls('actions.placeOwnerclanOrder')).toEqual([])
})

test('the dialog names the product that is left of a cancelled order', async () => {
  const backend = someBackend()
  const lines = backend.orders.orders.filter(({ receiverName }) => receiverName === '성춘향')
  const cancelled = { productOrderStatus: 'CANCELED', section: 'done', category: '취소완료' } as const
  for (const line of lines.slice(0, -1)) Object.assign(line, cancelled)
  const screen = await stage.open({ backend })
  await screen.press('전체')
  await pressStep(screen, '성춘향', 'OC 발주')
  const products = `document.querySelector('dialog[open] .order-products').innerText`
  expect(await screen.page.evaluate(products)).toContain(lines.at(-1)?.productName)
})

test('an order that cannot be bought is marked as bought only by a seller who says so', async () => {
  const screen = await stage.open()
  screen.answer({ actions: { previewOwnerclanOrder: async () => refused('OC_STOCK', '품절') } })
  await pressStep(screen, '허생', 'OC 발주')
  await screen.sees('오너클랜 품절')
  await screen.page.keyboard.press('Enter')
  expect(await isDisabled(screen, 'OC 발주')).toBe(true)
  await screen.press('외부에서 직접 발주')
  await screen.press('직접 발주로 표시')
  await screen.sees('직접 발주로 표시했습니다')
  expect(screen.calls('actions.markSupplierOrdered')).toHaveLength(1)
})

test('what was bought elsewhere is confirmed, too, so that no other computer buys it again', async () => {
  const screen = await stage.open()
  const mark = async () => {
    await pressStep(screen, '허생', 'OC 발주')
    await screen.press('외부에서 직접 발주')
    await screen.sees('같은 주문을 또 발주하지 않도록')
    await screen.press('직접 발주로 표시')
  }
  screen.answer({ actions: { confirmMarketOrders: async () => refused('X', '센터 점검 중입니다.') } })
  await mark()
  await screen.sees('발주확인은 하지 못했습니다. 센터 점검 중입니다.')
  await screen.sees('같은 주문을 또 발주하지 않도록')
  await screen.press('닫기')
  screen.answer({ actions: obligingActions })
  await mark()
  await screen.holds(`document.querySelector('dialog[open]') === null`)
  expect(screen.calls('actions.confirmMarketOrders')).toHaveLength(2)
})

test('a mark that could not be saved does not become a purchase', async () => {
  const { screen, answer } = await withLateCost()
  screen.answer({
    actions: {
      markSupplierOrdered: async () => refused('SUPPLIER_RECORD', '기록을 저장하지 못했습니다.'),
    },
  })
  await pressStep(screen, '허생', 'OC 발주')
  await screen.press('외부에서 직접 발주')
  await screen.press('직접 발주로 표시')
  await screen.sees('기록을 저장하지 못했습니다.')
  await screen.holds(`document.activeElement.innerText === '직접 발주로 표시'`)
  answer()
  await screen.sees('원가 54,300원')
  expect(await method(screen)).toBe('외부에서 직접 발주')
})

test('what may have been bought already is bought again only after a look at it, and a second decision', async () => {
  const screen = await stage.open({
    width: 1180,
    backend: boughtBefore(),
    handlers: {
      actions: { placeOwnerclanOrder: async () => refused('OC_UNCERTAIN', '확인할 수 없습니다.') },
    },
  })
  await pressStep(screen, '성춘향', 'OC 발주')
  await screen.sees('원가 54,300원')
  expect(await method(screen)).toBe('기존 OC 주문 연결')
  await screen.press('새로 OC 발주')
  await screen.press('OC 발주')
  await screen.sees('‘새로 OC 발주’를 다시 선택하세요.')
  // The small window must show the reason, although the advice above it has moved it down.
  await screen.holds(`document.querySelector('.results').getBoundingClientRect().bottom <=
    document.querySelector('.dialog-scroll').getBoundingClientRect().bottom + 1`)
  expect(await isDisabled(screen, 'OC 발주')).toBe(true)
  screen.answer({ actions: { placeOwnerclanOrder: async () => done({ purchaseIds: ['A7'], cost: 1 }) } })
  await screen.press('새로 OC 발주')
  await screen.press('OC 발주')
  await screen.sees('OC 발주 완료')
  expect(confirmed(screen)).toEqual([
    { confirmDuplicate: true, confirmUncertain: false },
    { confirmDuplicate: true, confirmUncertain: true },
  ])
  // The order's next step would have to wait for that.
  expect(screen.calls('orders.refreshStoreOrders')).toEqual([])
})

const unsettled = { code: 'OC_REVIEW', message: '오너클랜 발주 매칭이 확정되지 않았습니다.' } as const

test.each([
  ['a second order of the same buyer', 'not-ordered', 'OC 발주', alikePreview.warnings],
  ['an order that may have been bought already', 'unknown', 'OC 발주 확인필요', [unsettled]],
] as const)('%s is bought by a seller who has read the warning', async (_, state, step, warnings) => {
  const backend = someBackend()
  const line = backend.orders.orders.find(({ receiverName }) => receiverName === '허생')
  if (line) line.ownerclan = { state, linkCount: 0 }
  const previewOwnerclanOrder = async () => done({ ...somePreview, warnings: [...warnings] })
  const screen = await stage.open({ backend, handlers: { actions: { previewOwnerclanOrder } } })
  await pressStep(screen, '허생', step)
  for (const { message } of warnings) await screen.sees(message)
  await screen.sees('중복이 아니면 위의 ‘새로 OC 발주’를 한 번 더 선택하세요.')
  expect(await isDisabled(screen, 'OC 발주')).toBe(true)
  await screen.press('새로 OC 발주')
  await screen.press('OC 발주')
  await screen.sees('OC 발주 완료')
  expect(confirmed(screen)).toEqual([{ confirmDuplicate: true, confirmUncertain: false }])
})

test('who tries again after a list that was cut short has confirmed nothing', async () => {
  const screen = await stage.open()
  screen.answer({ actions: { placeOwnerclanOrder: async () => refused('OC_REVIEW', '조회가 불완전합니다') } })
  await pressStep(screen, '허생', 'OC 발주')
  await buy(screen)
  await screen.sees('조회가 불완전합니다')
  screen.answer({ actions: obligingActions })
  await screen.press('새로 OC 발주')
  await screen.press('OC 발주')
  await screen.sees('OC 발주 완료')
  expect(confirmed(screen)).toMatchObject([{ confirmDuplicate: false }, { confirmDuplicate: false }])
})

test('a purchase that turns up meanwhile stops a new one', async () => {
  const screen = await stage.open({
    handlers: { actions: { placeOwnerclanOrder: async () => refused('OC_DUPLICATE_SUSPECT', '중복') } },
  })
  await pressStep(screen, '허생', 'OC 발주')
  await screen.sees('원가 54,300원')
  await buy(screen)
  await screen.sees('이 수취인의 새 오너클랜 주문이 확인되었습니다.')
  expect(await isDisabled(screen, 'OC 발주')).toBe(true)
  await expect.poll(() => screen.calls('orders.refreshStoreOrders')).toEqual([['store-1']])
})

test('purchases are linked as ticked, and the dialog stays where one was not', async () => {
  const screen = await stage.open({ backend: boughtBefore() })
  screen.answer({
    actions: {
      linkOwnerclanOrders: async (_store, _orderNo, [first = '', ...others]) =>
        done({
          linked: [first],
          failed: others.map((purchaseId) => ({ purchaseId, reason: '취소된 주문' })),
        }),
    },
  })
  await pressStep(screen, '성춘향', 'OC 발주')
  await screen.sees('같은 상품')
  await screen.press('OC 주문 A260309-5512 선택')
  await screen.press('OC 주문 A260308-1107 선택')
  await screen.press('선택한 주문 연결 (2)')
  await screen.sees('1건 연결 · 1건 실패 · 결과를 확인하세요.')
  await screen.sees('OC 주문 A260308-1107: 실패 · 취소된 주문')
  expect(await isOpen(screen)).toBe(true)
  expect(await isDisabled(screen, '선택한 주문 연결 (2)')).toBe(true)
})
