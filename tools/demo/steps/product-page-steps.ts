import type { StoreSettingsView } from '../../../shared/stores/store-record'
import { stores } from '../../../stand-ins/seed'
import { until } from '../../until'
import { ask } from '../ask'
import { openPage, press, sees } from '../page-actions'
import type { Demo, Step } from './step'

/* The screens on which a person works with the products and the settings of a store. */

/** Its account was logged in by an earlier step, and its addresses were chosen. */
const [living] = stores

/** Ticks the box with this text, or chooses the tab. */
const choose = ({ application }: Demo, text: string) =>
  until(
    () =>
      application.page<boolean>(`(() => {
        const found = [...document.querySelectorAll('label, [role=tab]')].find((one) => one.innerText === '${text}')
        found?.click()
        return found !== undefined
      })()`),
    text,
  )

const pressFound = ({ application }: Demo, pattern: string) =>
  until(
    () =>
      application.page<boolean>(`(() => {
        const found = [...document.querySelectorAll('button:enabled')].find((one) => /${pattern}/.test(one.innerText))
        found?.click()
        return found !== undefined
      })()`),
    pattern,
  )

/** Looks at the products that were found, and leaves them as they are. */
async function review(demo: Demo, name: string) {
  const { application, picture } = demo
  await pressFound(demo, '^후보 10개 보기$')
  await sees(application, '10개 중 10개 선택')
  await picture(name)
  await press(application, '취소')
  return 10
}

export const productPageSteps: readonly Step[] = [
  {
    name: 'registration-shown',
    async run(demo) {
      await openPage(demo.application, '상품관리')
      await choose(demo, living.title)
      await sees(demo.application, '센터 등록 제한')
      await demo.picture('products')
      return living.title
    },
  },
  {
    name: 'candidates-reviewed',
    async run(demo) {
      await choose(demo, '등록 전 목록 확인')
      return review(demo, 'candidates')
    },
  },
  {
    name: 'deletion-previewed',
    async run(demo) {
      await choose(demo, '등록 전 목록 확인')
      await choose(demo, '삭제 전 목록 검토')
      return review(demo, 'deletion')
    },
  },
  {
    name: 'store-settings-saved',
    async run({ application, picture }) {
      await application.page(`localStorage.setItem('kovela.selectedStore', '${living.storeId}')`)
      await openPage(application, '스토어')
      await sees(application, '불러왔습니다')
      await application.page(`(() => {
        const field = [...document.querySelectorAll('.field')].find((one) => one.innerText === '상점 설명')
        const input = field.querySelector('input')
        input.value = '생활에 필요한 것'
        input.dispatchEvent(new Event('input', { bubbles: true }))
      })()`)
      await picture('store-settings')
      await press(application, '저장')
      await sees(application, '설정을 저장했습니다.')
      const request = `stores.getSettings(${JSON.stringify(living.storeId)})`
      const { description } = await ask<StoreSettingsView>(application, request)
      if (description !== '생활에 필요한 것') throw new Error(`The backend has ${description}`)
      await openPage(application, '주문관리')
      return description
    },
  },
]
