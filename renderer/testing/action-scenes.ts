import type { Scene } from './scenes'
import { because, done } from './order-actions'
import type { Screen } from './screen'

/** Presses a step of the order of this receiver. */
export async function pressStep({ page }: Screen, receiver: string, step: string) {
  const control = `[...document.querySelectorAll('.order-row')]
    .find((row) => row.querySelector('.receiver').innerText === ${JSON.stringify(receiver)})
    ?.querySelectorAll('.steps button')`
  await page.waitForFunction(`${control}?.length > 0`)
  await page.evaluate(`[...${control}].find((one) => one.innerText === ${JSON.stringify(step)}).click()`)
}

/** From now on no request on this channel gets an answer. */
export const loseAnswers = ({ page }: Screen, channel: string) =>
  page.evaluate(`{
    const ask = globalThis.askMain
    globalThis.askMain = (wanted, ...args) =>
      wanted === '${channel}' ? Promise.reject(new Error('The other side is gone')) : ask(wanted, ...args)
  }`)

export const actionScenes: Scene[] = [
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
    name: 'return-dialog',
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
      await screen.sees('처리 완료')
    },
  },
]
