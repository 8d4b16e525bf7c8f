import type { Picture } from './pictures'
import { type FakeBackend, someBackend } from '../fake-backend'
import { alikePreview, because, done, refused } from '../order-actions'
import type { Screen } from '../screen'

/** Presses a step of the order of this receiver. */
export async function pressStep({ page }: Screen, receiver: string, step: string) {
  const control = `[...document.querySelectorAll('.order-row')]
    .find((row) => row.querySelector('.receiver').innerText === ${JSON.stringify(receiver)})
    ?.querySelectorAll('.steps button')`
  await page.waitForFunction(`${control}?.length > 0`)
  await page.evaluate(`[...${control}].find((one) => one.innerText === ${JSON.stringify(step)}).click()`)
}

/** 성춘향 has bought from the supplier since she ordered here. */
export function boughtBefore(): FakeBackend {
  const backend = someBackend()
  const line = backend.orders.orders.find(({ receiverName }) => receiverName === '성춘향')
  const purchase = {
    createdAt: Date.now() - 7_200_000,
    status: 'paid',
    amount: 25_650,
    products: [
      { itemKey: 'W9Z8Y7X', productName: '규조토 발매트 대형', option: '라이트그레이', quantity: 2 },
      { itemKey: 'W1A2B3C', option: '', quantity: 1 },
    ],
  }
  if (line?.ownerclan !== undefined) {
    line.sellerProductCode = 'W9Z8Y7X'
    const candidates = [
      { ...purchase, purchaseId: 'A260309-5512' },
      {
        ...purchase,
        purchaseId: 'A260308-1107',
        status: 'shipped',
        products: purchase.products.slice(1),
        trackingNumber: '688412337015',
        shippingCompanyName: 'CJ대한통운',
      },
    ]
    line.ownerclan = { ...line.ownerclan, candidates }
  }
  return backend
}

export async function tickAll(screen: Screen) {
  await screen.sees('전우치')
  await screen.press('전체 선택')
}

/** Ticks the orders of these receivers. */
export async function tickOrders(screen: Screen, receivers: readonly string[]) {
  await screen.sees('전우치')
  await screen.page.evaluate(`for (const row of document.querySelectorAll('.order-row')) {
    const receiver = row.querySelector('.receiver').innerText
    if (${JSON.stringify(receivers)}.includes(receiver)) row.querySelector('.tick input').click()
  }`)
}

export const actionPictures: Picture[] = [
  {
    name: 'supplier-dialog-alike',
    async go(screen) {
      screen.answer({ actions: { previewOwnerclanOrder: async () => done(alikePreview) } })
      await pressStep(screen, '허생', 'OC 발주')
      await screen.sees('중복이 아니면')
    },
  },
  {
    name: 'confirm-dialog',
    go: (screen) => pressStep(screen, '성춘향', '발주확인'),
  },
  {
    name: 'confirm-dialog-partly',
    async go(screen) {
      screen.answer({
        actions: {
          confirmMarketOrders: async (_, [first, second]) =>
            done({
              confirmed: first === undefined ? [] : [first],
              failed: because(second, '이미 발주확인되었거나 취소된 주문입니다.'),
              skipped: [],
            }),
        },
      })
      await pressStep(screen, '성춘향', '발주확인')
      await screen.press('2건 발주확인')
      await screen.sees('미처리 주문을 확인하세요')
    },
  },
  {
    name: 'cancel-dialog',
    go: (screen) => pressStep(screen, '박흥부', '취소요청 처리'),
  },
  {
    name: 'cancel-dialog-sent',
    options() {
      const backend = someBackend()
      const asked = backend.orders.orders.find(({ receiverName }) => receiverName === '박흥부')
      for (const link of asked?.ownerclan?.links ?? []) link.trackingNumber = '688412337015'
      return { backend }
    },
    go: (screen) => pressStep(screen, '박흥부', '취소요청 처리'),
  },
  {
    name: 'return-dialog',
    go: (screen) => pressStep(screen, '박씨부인', '반품요청 처리'),
  },
  {
    name: 'return-dialog-center',
    options() {
      const backend = someBackend()
      for (const store of backend.stores) if (store.storeId === 'store-5') store.marketplaceType = 'naver'
      return { backend }
    },
    go: (screen) => pressStep(screen, '박씨부인', '반품요청 처리'),
  },
  {
    name: 'invoice-dialog',
    go: (screen) => pressStep(screen, '이몽룡', '발주확인+송장'),
  },
  {
    name: 'invoice-dialog-uncertain',
    async go(screen) {
      screen.answer({
        actions: {
          registerInvoices: async (_, [first]) =>
            done({
              registered: [],
              failed: [],
              uncertain: because(
                first?.productOrderNo,
                '센터 반영을 확인하지 못했습니다. 센터에서 확인하세요.',
              ),
              skipped: [],
            }),
        },
      })
      await pressStep(screen, '이몽룡', '발주확인+송장')
      await screen.press('발주확인+송장 등록')
      await screen.sees('닫기')
    },
  },
  {
    name: 'bulk-bar',
    async go(screen) {
      await tickOrders(screen, ['성춘향', '허생', '변학도', '홍길동'])
      await screen.press('발주 필요(OC)')
      await screen.sees('선택 3건')
    },
  },
  {
    name: 'bulk-confirm',
    async go(screen) {
      await tickAll(screen)
      await screen.press('일괄 발주확인')
      await screen.page.click('dialog summary')
    },
  },
  {
    name: 'bulk-confirm-running',
    async go(screen) {
      screen.answer({
        actions: {
          confirmMarketOrders: async (storeId, numbers) =>
            storeId === 'store-3'
              ? new Promise(() => {})
              : done({
                  confirmed: numbers.slice(1),
                  failed: because(numbers[0], '이미 발주확인되었거나 취소된 주문입니다.'),
                  skipped: [],
                }),
        },
      })
      await tickAll(screen)
      await screen.press('일괄 발주확인')
      await screen.page.click('dialog .main')
      await screen.sees('처리 중…')
    },
  },
  {
    name: 'bulk-invoice-uncertain',
    async go(screen) {
      await screen.loseAnswers('actions:registerInvoices')
      await tickAll(screen)
      await screen.press('송장 있는 건 일괄 등록')
      await screen.press('2건 송장 등록 진행')
      await screen.sees('처리 완료 · ')
    },
  },
  {
    name: 'supplier-dialog',
    async go(screen) {
      await pressStep(screen, '성춘향', 'OC 발주')
      await screen.sees('OC 옵션')
      await screen.holds(`!findControl('OC 발주').disabled`)
    },
  },
  {
    name: 'supplier-dialog-link',
    options: () => ({ backend: boughtBefore() }),
    async go(screen) {
      await pressStep(screen, '성춘향', 'OC 발주')
      await screen.press('OC 주문 A260309-5512 선택')
      await screen.sees('원가 54,300원')
    },
  },
  {
    name: 'supplier-dialog-uncertain',
    options: () => ({ backend: boughtBefore() }),
    async go(screen) {
      const message =
        '오너클랜에 발주가 들어갔는지 확인할 수 없습니다. 오너클랜 주문 목록에서 확인 후 처리하세요.'
      screen.answer({ actions: { placeOwnerclanOrder: async () => refused('OC_UNCERTAIN', message) } })
      await pressStep(screen, '성춘향', 'OC 발주')
      await screen.sees('원가 54,300원')
      await screen.press('새로 OC 발주')
      await screen.press('OC 발주')
      await screen.sees('다시 선택하세요')
    },
  },
  {
    name: 'supplier-dialog-refused',
    async go(screen) {
      screen.answer({ actions: { previewOwnerclanOrder: async () => refused('OC_STOCK', '품절') } })
      await pressStep(screen, '성춘향', 'OC 발주')
      await screen.sees('오너클랜 품절')
    },
  },
  {
    name: 'supplier-dialog-elsewhere',
    go: (screen) => pressStep(screen, '양소유', '발주'),
  },
]
