/*
 * Drives the bulk actions through the screen, with a fake backend in place of the real calls. The
 * tests tick orders, press a button of the bar, start the run and wait for a text that shows it
 * has got far enough. Then they compare what the rows say or which calls were made. Some handlers
 * hold an answer back or refuse it, because the order of the requests, the point where a run stops
 * and the wording of each outcome are what matters here.
 */
import { expect, test } from 'vitest'
import { tickAll, tickOrders } from '../../testing/pictures/action-pictures'
import { someBackend } from '../../testing/fake-backend'
import { done, refused, somePreview } from '../../testing/order-actions'
import type { Screen } from '../../testing/screen'
import { stage } from '../../testing/test-stage'

/** What the dialog says of each order, by its receiver. */
const outcomes = (screen: Screen) =>
  screen.page.evaluate(`Object.fromEntries([...document.querySelectorAll('.bulk-table tbody tr')]
    .map((row) => [row.children[4].innerText, row.querySelector('.status').innerText.replace(/상품주문 \\d+ · /g, '').split(/\\n+/).join(' | ')]))`)

test('tells what became of each order, and stops before the next store when the seller wants it', async () => {
  let answer = () => {}
  const screen = await stage.open({
    handlers: {
      actions: {
        // Each call stays open until the test calls `answer`, which belongs to the latest call.
        // That leaves time to look at the page and press stop while a request is under way.
        confirmMarketOrders: (storeId, numbers) =>
          new Promise((resolve) => {
            // The first line of each request goes wrong: store-1 gets it back as failed, while
            // another store does not get it back at all.
            const failed = numbers.slice(0, 1).map((productOrderNo) => ({ productOrderNo, reason: '취소됨' }))
            answer = () =>
              resolve(
                storeId === 'store-1'
                  ? done({ confirmed: numbers.slice(1), failed, skipped: [] })
                  : done({ confirmed: numbers.slice(1), failed: [], skipped: [] }),
              )
          }),
      },
    },
  })
  await tickOrders(screen, ['이몽룡', '허생', '성춘향', '변학도', '홍길동', '박흥부'])
  await screen.press('일괄 발주확인')
  await screen.sees('대상 주문 5건 · 제외 상품주문 2건')
  await screen.press('5건 발주확인 진행')
  await expect.poll(() => screen.calls('actions.confirmMarketOrders').length).toBe(1)
  // `dispatchEvent` returns false when a listener has prevented the default. So false means that
  // the page objects to being closed during the run, and true that it no longer does.
  const mayClose = `dispatchEvent(new Event('beforeunload', { cancelable: true }))`
  expect(await screen.page.evaluate(mayClose)).toBe(false)
  answer()
  await expect.poll(() => screen.calls('actions.confirmMarketOrders').length).toBe(2)
  // The request of the second store is still open here. It is finished and its outcomes are told;
  // only the third store is skipped.
  await screen.press('중단')
  answer()
  // 성춘향 has one failed and one done line and counts as failed, which makes two done, two failed
  // and one skipped out of five orders.
  await screen.sees('처리 완료 · 성공 2 · 실패 2 · 확인 필요 0 · 건너뜀 1')
  expect(await screen.page.evaluate(mayClose)).toBe(true)
  expect(await outcomes(screen)).toEqual({
    이몽룡: '실패 · 취소됨',
    허생: '성공 · 발주확인 완료',
    성춘향: '실패 · 응답에 처리 결과가 없습니다. 센터에서 확인하세요. | 성공 · 발주확인 완료',
    변학도: '성공 · 발주확인 완료',
    홍길동: '건너뜀 · 중단하여 처리하지 않음',
  })
  expect(screen.calls('actions.confirmMarketOrders').map(([storeId]) => storeId)).toEqual([
    'store-1',
    'store-2',
  ])
  // The next store would have to wait for that.
  expect(screen.calls('orders.refreshStoreOrders')).toEqual([])
})

test('sends tracking numbers with a known courier only, and never calls a lost answer a failure', async () => {
  const backend = someBackend()
  const line = backend.orders.orders.find(({ receiverName }) => receiverName === '전우치')
  // No code is found for this courier, so the line must be skipped before anything is sent.
  if (line?.ownerclan !== undefined) line.ownerclan = { ...line.ownerclan, shippingCompany: '어떤택배' }
  const screen = await stage.open({ backend })
  await tickAll(screen)
  // A request without an answer may have been carried out all the same, so its order must end as
  // 확인 필요.
  await screen.loseAnswers('actions:registerInvoices')
  await screen.press('송장 있는 건 일괄 등록')
  await screen.press('2건 송장 등록 진행')
  await screen.sees('처리 완료 · 성공 0 · 실패 0 · 확인 필요 1 · 건너뜀 1')
  expect(await outcomes(screen)).toEqual({
    전우치: '건너뜀 · 택배사를 찾지 못했습니다 · 이 주문의 ‘송장 등록’에서 고르세요.',
    이몽룡: '확인 필요 · 결과 확인 실패 · 센터에서 처리 상태를 확인하세요.',
  })
})

test('buys one order after another, none with a caution, and nothing more without money', async () => {
  const bought: string[] = []
  let automaticOnes = 2
  let goOn = () => {}
  // Holds back the preview for store-3, so that the count stands at 2/4 long enough to be seen.
  const seen = new Promise<void>((resolve) => (goOn = resolve))
  const screen = await stage.open({
    haste: 20,
    handlers: {
      actions: {
        previewOwnerclanOrder: async (storeId) => {
          if (storeId === 'store-3') await seen
          return done({ ...somePreview, belowMinMargin: storeId === 'store-1' })
        },
        placeOwnerclanOrder: async (storeId, _orderNo, _numbers, options) => {
          // The counter goes from 2 to 0, so just the first two calls are refused as busy.
          // `buyAll` waits and tries the same order again, and neither refusal may show up as an
          // outcome.
          if (automaticOnes-- > 0) return refused('OC_BUSY', '오너클랜 발주가 진행 중입니다.')
          bought.push(`${storeId} ${JSON.stringify(options)}`)
          // The first purchase that gets through succeeds and the second lacks money. 임꺽정 must
          // then be skipped without a call, so `bought` ends with two entries.
          return bought.length === 1
            ? done({ purchaseIds: ['A1'], cost: 1000 })
            : refused('OC_INSUFFICIENT_BALANCE', '충전금이 부족합니다.')
        },
      },
    },
  })
  await tickAll(screen)
  await screen.press('일괄 OC 발주')
  await screen.sees('2/4')
  goOn()
  await screen.sees('발주 가능 3')
  await screen.press('3건 OC 발주 진행')
  await screen.sees('처리 완료 · 성공 1 · 실패 1 · 확인 필요 0 · 건너뜀 2')
  expect(await outcomes(screen)).toEqual({
    성춘향: '성공 · OC 주문 A1',
    허생: '건너뜀 · 최소 마진율 미달',
    홍길동: '실패 · 충전금이 부족합니다.',
    임꺽정: '건너뜀 · 충전금 부족으로 중단',
  })
  const options = '{"confirmDuplicate":false}'
  expect(bought).toEqual([`store-2 ${options}`, `store-3 ${options}`])
})

test.each(['미리보기', '발주'])(
  'a store whose orders get no answer is left alone after two, and the other stores go on: %s',
  async (step) => {
    const backend = someBackend()
    const [first] = backend.orders.orders.filter(({ receiverName }) => receiverName === '성춘향')
    if (first === undefined) throw new Error('Nobody has ordered')
    const { storeId } = first
    // Copies with numbers of their own count as separate orders. Together with the one they are
    // taken from, the store has five orders to go through, of which only two may be asked about.
    const more = ['가', '나', '다', '라'].map((receiverName, index) => ({
      ...first,
      receiverName,
      orderNo: `more-${index}`,
      productOrderNo: `99${index}`,
    }))
    backend.orders.orders.unshift(...more)
    const asked: string[] = []
    // Only the step under test is recorded and can be refused, and only for this one store. The
    // other step succeeds everywhere.
    const answer = <Data>(at: string, store: string, code: string, data: Data) => {
      if (at !== step) return done(data)
      asked.push(store)
      return store === storeId ? refused(code, '응답 없음') : done(data)
    }
    const screen = await stage.open({
      backend,
      handlers: {
        actions: {
          previewOwnerclanOrder: async (store) => answer('미리보기', store, 'ORDER_UNCHECKED', somePreview),
          placeOwnerclanOrder: async (store) =>
            answer('발주', store, 'OC_UNCERTAIN', { purchaseIds: ['A1'], cost: 1000 }),
        },
      },
    })
    await tickAll(screen)
    await screen.press('일괄 OC 발주')
    await screen.sees('발주 가능')
    // The number on the button differs between the two cases, as orders with a caution are no
    // longer counted after the preview. Enter starts the run in both.
    await screen.page.keyboard.press('Enter')
    await screen.sees('처리 완료 · 성공 3')
    expect(asked.filter((store) => store === storeId)).toHaveLength(2)
    expect(Object.values(Object(await outcomes(screen))).join()).toContain('잠시 후 다시 시도하세요')
  },
)

test('copies all orders as one table with a row for each', async () => {
  const screen = await stage.open()
  await tickOrders(screen, ['이몽룡', '허생'])
  await screen.press('주문정보 일괄 복사')
  await screen.press('2건 주문정보 복사 진행')
  await screen.sees('일괄 처리 결과를 확인하세요.')
  // From the outside in, these are the calls, the arguments of the one call, and the rows of its
  // table.
  expect(screen.calls('app.copyTable')).toEqual([
    [[expect.arrayContaining(['이몽룡']), expect.arrayContaining(['허생'])]],
  ])
})

test('orders stay ticked while a filter hides them, but nothing is done with what the seller cannot see', async () => {
  const screen = await stage.open()
  const { page, backend } = screen
  await tickAll(screen)
  await screen.press('클레임')
  await screen.sees('목록에 없는 12건 제외')
  await screen.press('주문정보 일괄 복사')
  await screen.sees('대상 주문 2건')
  await page.keyboard.press('Escape')
  // Both orders in view are ticked already, so this unticks them. The hidden ones keep their
  // ticks, and the bar stays because of them.
  await screen.press('전체 선택')
  await screen.sees('선택 0건')
  // An order that is gone from the list loses its tick too, so twelve hidden orders become eleven.
  const orders = backend.orders.orders.filter(({ receiverName }) => receiverName !== '이몽룡')
  await screen.tell('orders', 'onUpdated', { ...backend.orders, orders })
  await screen.sees('목록에 없는 11건 제외')
  // The keys of the board work while a tick has the focus.
  await page.keyboard.press('1')
  await screen.sees('선택 11건')
  // One was confirmed, which is what it may have been ticked for.
  await screen.press('발주확인 필요')
  const placingOrderAt = Date.now()
  // 허생 no longer needs confirming and drops out of the filtered view. Its tick must go with it,
  // which leaves ten of the eleven.
  const confirmed = orders.map((line) => (line.receiverName === '허생' ? { ...line, placingOrderAt } : line))
  await screen.tell('orders', 'onUpdated', { ...backend.orders, orders: confirmed })
  await screen.press('할 일 전체')
  await screen.sees('선택 10건')
  await screen.press('선택 해제')
  await screen.holds(`document.querySelectorAll('.bulk-bar:not([hidden]), .tick :checked').length === 0`)
})
