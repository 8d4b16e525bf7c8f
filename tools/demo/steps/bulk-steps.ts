import { stores } from '../../../stand-ins/seed'
import { until } from '../../until'
import { collect } from './order-steps'
import { press, searchFor, sees } from '../page-actions'
import type { Step } from './step'

/** Both belong to the account that an earlier step has logged in. */
const [living, camping] = stores

/** Clicks the first enabled button whose text begins so: a count follows it. */
const pressCounted = (text: string) => `(() => {
  const button = [...document.querySelectorAll('button')].find((one) =>
    !one.disabled && one.checkVisibility() && one.textContent.startsWith(${JSON.stringify(text)}))
  button?.click()
  return button !== undefined
})()`

/** Ticks the order where the board lists it. Only the rows in sight are drawn, so it is searched for. */
const tick = (orderNo: string) => `(() => {
  ${searchFor(orderNo)}
  const box = document.querySelector('[aria-label="${orderNo} 선택"]')
  if (box?.checked === false) box.click()
  return box !== null
})()`

export const bulkSteps: readonly Step[] = [
  {
    name: 'bulk-confirmed',
    async run(demo) {
      const { application, standIns, picture } = demo
      const bought = [living, camping].flatMap(({ naverAccountId }) =>
        [1, 2, 3].map(() => standIns.smartstore.orders.addPaid(naverAccountId)),
      )
      await collect(demo, 'orders.refresh()')
      await application.page(`document.querySelector('.nav-item').click()`)
      for (const { purchase } of bought) {
        await until(() => application.page<boolean>(tick(purchase.orderNo)), `${purchase.orderNo} is listed`)
      }
      await application.page(searchFor(''))
      await until(
        async () => (await application.page(pressCounted('일괄 발주확인'))) === true,
        'the bulk bar',
      )
      await picture('bulk-planned')
      await press(application, `${bought.length}건 발주확인 진행`)
      await sees(application, `처리 완료 · 성공 ${bought.length} · 실패 0`)
      await picture('bulk-confirmed')
      await application.page(`document.querySelector('dialog[open] .dismiss').click()`)
      const there = bought.filter(({ placedAt }) => placedAt !== undefined).length
      if (there !== bought.length) throw new Error(`The center has ${there} of ${bought.length}`)
      return there
    },
  },
]
