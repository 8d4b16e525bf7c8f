import { expect, test } from 'vitest'
import { because, done, refused } from '../../testing/order-actions'
import { pressStep, tickOrders } from '../../testing/pictures/action-pictures'
import { someBackend, type SomeHandlers } from '../../testing/fake-backend'
import type { Screen } from '../../testing/screen'
import { stage } from '../../testing/test-stage'

const isOpen = (screen: Screen) => screen.page.evaluate(`document.querySelector('dialog[open]') !== null`)
const isDisabled = (screen: Screen, label: string) => screen.page.evaluate(`findControl('${label}').disabled`)

const confirms = (name: 'confirmed' | 'failed' | 'none'): SomeHandlers => ({
  actions: {
    confirmMarketOrders: async (_, [first, ...others]) =>
      done({
        confirmed: name === 'confirmed' ? [first ?? '', ...others] : name === 'failed' ? [first ?? ''] : [],
        failed: name === 'failed' ? because(others[0], '취소된 주문입니다.') : [],
        skipped: [],
      }),
  },
})

test('a confirmation sends the lines that need it, and is over only when all are confirmed', async () => {
  const screen = await stage.open({ handlers: confirms('failed') })
  await pressStep(screen, '성춘향', '발주확인')
  await screen.press('2건 발주확인')
  await screen.sees('1건 발주확인 완료 · 미처리 주문을 확인하세요.')
  await screen.sees('실패 · 취소된 주문입니다.')
  const [first] = screen.calls('actions.confirmMarketOrders')
  expect(first).toEqual(['store-2', [expect.stringMatching(/1$/), expect.stringMatching(/3$/)]])
  expect(await isDisabled(screen, '2건 발주확인')).toBe(true)
  await screen.press('닫기')

  screen.answer(confirms('none'))
  await pressStep(screen, '성춘향', '발주확인')
  await screen.press('2건 발주확인')
  await screen.sees('응답에 처리 결과가 없습니다. 센터에서 확인하세요.')
  await screen.press('닫기')

  screen.answer(confirms('confirmed'))
  await pressStep(screen, '성춘향', '발주확인')
  await screen.press('2건 발주확인')
  await screen.sees('2건 발주확인 완료')
  expect(await isOpen(screen)).toBe(false)

  await screen.loseAnswers('actions:confirmMarketOrders')
  await pressStep(screen, '성춘향', '발주확인')
  await screen.press('2건 발주확인')
  await screen.sees('발주확인 결과를 가져오지 못했습니다. 센터에서 처리 상태를 확인하세요.')
  expect(await isDisabled(screen, '2건 발주확인')).toBe(true)
})

test('after a confirmation by keyboard the focus stays where the order was', async () => {
  const screen = await stage.open({ handlers: confirms('confirmed') })
  const { keyboard } = screen.page
  const { orders } = screen.backend.orders
  const confirm = async (receiver: string, left: typeof orders) => {
    await screen.holds(
      `[...document.querySelectorAll('.receiver')].some((one) => one.innerText === '${receiver}')`,
    )
    await screen.page.evaluate(`[...document.querySelectorAll('.order-row')]
      .find((row) => row.querySelector('.receiver').innerText === '${receiver}')
      .querySelector('[data-lane=confirm]').focus()`)
    await keyboard.press('Enter')
    await screen.sees('1건 발주확인')
    await keyboard.press('Enter')
    await screen.sees('1건 발주확인 완료')
    await screen.tell('orders', 'onUpdated', { ...screen.backend.orders, orders: left })
    await expect.poll(() => screen.page.evaluate(`document.activeElement.className`)).toContain('order-row')
    return screen.page.evaluate(`document.activeElement.querySelector('.receiver').innerText`)
  }
  const done = orders.map((line) =>
    line.receiverName === '허생' ? { ...line, placingOrderAt: Date.now() } : line,
  )
  expect(await confirm('허생', done)).toBe('허생')
  const next = await confirm(
    '홍길동',
    done.filter(({ receiverName }) => receiverName !== '홍길동'),
  )
  expect(next).not.toBe('홍길동')
})

test('what the center may have confirmed without an answer is no failure', async () => {
  const screen = await stage.open()
  const { backend } = screen
  screen.answer({
    actions: {
      async confirmMarketOrders(_, [first]) {
        const orders = backend.orders.orders.map((line) =>
          line.productOrderNo === first
            ? { ...line, unclearAction: { action: 'confirm' as const, at: Date.now() } }
            : line,
        )
        backend.orders = { ...backend.orders, orders }
        await screen.tell('orders', 'onUpdated', backend.orders)
        return refused('CENTER_CONFIRM', '시간이 초과되었습니다.')
      },
    },
  })
  await pressStep(screen, '허생', '발주확인')
  await screen.press('1건 발주확인')
  await screen.sees('확인 필요 · 시간이 초과되었습니다.')
  await screen.press('닫기')
  // Only a single order can be sent again, and with a word of caution.
  await tickOrders(screen, ['허생'])
  await screen.sees('일괄 발주확인 0')
  await pressStep(screen, '허생', '발주확인')
  await screen.sees('발주확인을 보냈지만 결과를 확인하지 못했습니다.')
})

test('a tracking number is sent once, as it was typed and with its courier', async () => {
  const screen = await stage.open()
  await pressStep(screen, '이몽룡', '발주확인+송장')
  await screen.press('발주확인도 함께')
  await screen.press('송장 등록')
  await screen.sees('송장 등록 완료')
  const item = { deliveryCompanyCode: 'CJGLS', trackingNumber: '688412337015' }
  expect(screen.calls('actions.registerInvoices')).toEqual([
    ['store-1', [expect.objectContaining(item)], { confirmFirst: false }],
  ])
  expect(await isOpen(screen)).toBe(true)
  await screen.press('닫기')

  await pressStep(screen, '이춘풍', '송장 입력')
  const typed = async (number: string) => {
    await screen.page.evaluate(`findControl('송장번호').value = ''`)
    await screen.type('송장번호', number)
    return !(await isDisabled(screen, '송장 등록'))
  }
  // The product was bought elsewhere, so nothing is filled in.
  expect(await typed('688412337015')).toBe(false)
  await screen.page.select('dialog select', 'HANJIN')
  const accepted: Record<string, boolean> = {}
  for (const number of [
    '123',
    '1234',
    ' AB-12 ',
    '12 34',
    '12_34',
    '송장1234',
    '1'.repeat(30),
    '1'.repeat(31),
  ]) {
    accepted[number] = await typed(number)
  }
  expect(accepted).toEqual({
    '123': false,
    '1234': true,
    ' AB-12 ': true,
    '12 34': false,
    '12_34': false,
    송장1234: false,
    ['1'.repeat(30)]: true,
    ['1'.repeat(31)]: false,
  })
  await typed(' 6884-1 ')
  // Where the seller looks something up in the center, nothing is lost.
  await screen.press('센터에서 열기')
  await expect.poll(() => screen.calls('smartstore.openInCenter')).toHaveLength(1)
  expect(await screen.page.evaluate(`findControl('송장번호').value`)).toBe(' 6884-1 ')
  await screen.loseAnswers('actions:registerInvoices')
  await screen.press('송장 등록')
  await screen.sees('송장 등록 결과를 가져오지 못했습니다.')
  await screen.misses('처리 완료')
})

test('the first parcel of an order can be registered alone, and a guessed number says so', async () => {
  const screen = await stage.open()
  const { backend } = screen
  const sent = { linkCount: 1, trackingNumber: '688412337015', shippingCompany: 'CJ대한통운' }
  const orders = backend.orders.orders.map((line) => {
    if (line.receiverName !== '성춘향') return line
    const isFirst = line.productOrderNo.endsWith('1')
    const ownerclan = isFirst
      ? { state: 'review' as const, ...sent }
      : { state: 'ordered' as const, linkCount: 1 }
    return { ...line, placingOrderAt: 1, invoiceNo: undefined, supplierManual: undefined, ownerclan }
  })
  backend.orders = { ...backend.orders, orders }
  await screen.tell('orders', 'onUpdated', backend.orders)
  await pressStep(screen, '성춘향', '송장 입력')
  await screen.sees('추정한 송장번호입니다.')
  await screen.press('송장 등록')
  await screen.sees('송장 ✓')
  const items = screen.calls('actions.registerInvoices')[0]?.[1]
  expect(items).toEqual([expect.objectContaining({ trackingNumber: '688412337015' })])
  // Nothing is left but to close it.
  expect(await screen.focused()).toBe('button 닫기')
})

test.each([
  ['all are approved', 'approved', '작업이 완료되었습니다.'],
  ['one is unclear', 'uncertain', '취소 승인 0/1건 · 센터에서 확인하세요.'],
  ['the answer is lost', 'lost', '취소 승인 결과를 확인하지 못했습니다. 센터에서 처리 상태를 확인하세요.'],
  ['the center refuses', 'refused', '로그인이 필요합니다.'],
])('a cancellation when %s', async (_, outcome, message) => {
  const screen = await stage.open({
    handlers: {
      actions: {
        approveCancel: async (_store, numbers) =>
          outcome === 'refused'
            ? refused('CENTER_CANCEL', '로그인이 필요합니다.')
            : done({
                approved: outcome === 'approved' ? numbers : [],
                failed: [],
                uncertain: outcome === 'approved' ? [] : because(numbers[0], '센터에서 확인하세요.'),
                skipped: [],
              }),
      },
    },
  })
  if (outcome === 'lost') await screen.loseAnswers('actions:approveCancel')
  await pressStep(screen, '박흥부', '취소요청 처리')
  await screen.sees('오너클랜에서도 취소하세요.')
  await screen.press('취소 승인')
  await screen.sees(message)
  expect(await isOpen(screen)).toBe(false)
  await expect.poll(() => screen.calls('orders.refreshStoreOrders')).toEqual([['store-1']])
})

test('while a marketplace takes its time the button says that something happens', async () => {
  const approveCancel = () => new Promise<never>(() => {})
  const screen = await stage.open({ handlers: { actions: { approveCancel } } })
  await pressStep(screen, '박흥부', '취소요청 처리')
  await screen.press('취소 승인')
  await screen.sees('처리 중…')
})

test('whoever approves what has left since the board was read does so knowingly', async () => {
  const sent = '상품이 이미 출발했습니다.'
  const screen = await stage.open({
    handlers: {
      actions: {
        approveCancel: async (_store, numbers, options) =>
          options?.confirmSent
            ? done({ approved: numbers, failed: [], uncertain: [], skipped: [] })
            : refused('CANCEL_DOUBTFUL', sent),
      },
    },
  })
  await pressStep(screen, '박흥부', '취소요청 처리')
  await screen.press('취소 승인')
  await screen.sees(sent)
  await screen.sees('아직 승인하지 않았습니다.')
  await screen.misses('오너클랜에서도 취소하세요.')
  // It rests at first, so that the second click of a double click decides nothing.
  await expect
    .poll(async () => {
      if (await isOpen(screen)) await screen.press('그래도 취소 승인')
      return screen.calls('actions.approveCancel').length
    })
    .toBe(2)
  await screen.sees('작업이 완료되었습니다.')
})

test('who is asked to cancel what has left already reads what comes of it', async () => {
  const backend = someBackend()
  const asked = backend.orders.orders.find(({ receiverName }) => receiverName === '박흥부')
  for (const link of asked?.ownerclan?.links ?? []) link.trackingNumber = '688412337015'
  const screen = await stage.open({ backend })
  await pressStep(screen, '박흥부', '취소요청 처리')
  await screen.sees('마지막 자동 취소: 오너클랜이 취소를 받지 않습니다.')
  await screen.sees('승인하면 환불되고 상품도 배송됩니다.')
})

test('of several returned products only those are decided whose turn it is', async () => {
  const backend = someBackend()
  const { orders } = backend.orders
  const asked = orders.find(({ receiverName }) => receiverName === '박씨부인')
  if (asked === undefined) throw new Error('No return')
  const another = (productOrderNo: string, claimStatus: string) => ({ ...asked, productOrderNo, claimStatus })
  orders.push(another('71', 'RETURN_COLLECTING'), another('72', 'RETURN_COLLECTED'))
  const screen = await stage.open({
    backend,
    handlers: { actions: { handleReturn: async () => done(undefined) } },
  })
  for (const decision of ['approve', 'collect-done']) {
    await pressStep(screen, '박씨부인', '반품요청 처리')
    await screen.page.select('dialog select', decision)
    await screen.press('반품 처리')
    await expect.poll(() => isOpen(screen)).toBe(false)
  }
  expect(screen.calls('actions.handleReturn').map(([, numbers]) => numbers)).toEqual([
    [asked.productOrderNo],
    ['71'],
  ])

  const left = orders.filter((line) => line !== asked && line.productOrderNo !== '71')
  await screen.tell('orders', 'onUpdated', { ...backend.orders, orders: left })
  await pressStep(screen, '박씨부인', '반품 수거 완료')
  await screen.sees('판매자센터에서 처리하세요.')
  expect(await screen.page.evaluate(`document.querySelector('dialog select')`)).toBe(null)
})

test.each([
  ['naver', '반품 요청은 스마트스토어센터에서 직접 처리하세요.'],
  ['st11', '반품 요청은 11번가 셀러오피스에서 직접 처리하세요.'],
] as const)('a return at %s is left to its center', async (market, text) => {
  const backend = someBackend()
  for (const store of backend.stores) if (store.storeId === 'store-5') store.marketplaceType = market
  const screen = await stage.open({ backend })
  await pressStep(screen, '박씨부인', '반품요청 처리')
  await screen.sees(text)
  expect(await screen.page.evaluate(`document.querySelector('dialog select')`)).toBe(null)
  await screen.page.keyboard.press('Enter')
  await expect
    .poll(() => screen.calls('smartstore.openInCenter'))
    .toEqual([['store-5', expect.any(String), 'RETURN']])
  expect(await isOpen(screen)).toBe(true)
})

test('a return is decided as chosen', async () => {
  const screen = await stage.open({ handlers: { actions: { handleReturn: async () => done(undefined) } } })
  await pressStep(screen, '박씨부인', '반품요청 처리')
  await screen.page.select('dialog select', 'collect-done')
  await screen.press('반품 처리')
  await screen.sees('작업이 완료되었습니다.')
  expect(screen.calls('actions.handleReturn')).toEqual([['store-5', [expect.any(String)], 'collect-done']])
  await expect.poll(() => screen.calls('orders.refreshStoreOrders')).toEqual([['store-5']])
})
