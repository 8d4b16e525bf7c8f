/*
 * Adds a store by operating the page and the market's login window, then reads which setup tasks
 * the page lists for it. Waiting for a text before the next press keeps the steps in time with the
 * page. The second step needs the store that the first one added and finds its card by the same
 * title.
 */
import { saeromNaver, storeToAdd } from '../../../stand-ins/seed'
import type { StoreListRow } from '../../../shared/stores/store-record'
import { until } from '../../until'
import { ask } from '../ask'
import { inMarketWindow, clickOn, openPage, press, sees, typeInto } from '../page-actions'
import type { Step } from './step'

export const storeSteps: readonly Step[] = [
  {
    name: 'store-added',
    async run(demo) {
      const { application, picture } = demo
      await sees(application, '자동으로 실행할까요?')
      await press(application, '확인')
      await openPage(application, '스토어')
      await press(application, '+ 스토어 추가')
      await sees(application, '연결할 마켓을 선택하세요.')
      await picture('add-store')
      // Takes the first card, so the step depends on the order in which the markets are shown.
      await application.page(`document.querySelector('.market-cards button').click()`)
      // The stores of the account that is logged in have all been added.
      await press(application, '다른 계정으로 스마트스토어센터 로그인')
      await inMarketWindow(demo, typeInto('loginId', saeromNaver.commerceId))
      await inMarketWindow(demo, typeInto('password', saeromNaver.password))
      await inMarketWindow(demo, clickOn('로그인'))
      await sees(application, '로그인한 계정의 스마트스토어를 불러왔습니다.')
      const box = `document.querySelector('[aria-label="${storeToAdd.title} 선택"]')`
      await application.page(`${box}.click()`)
      await picture('store-chosen')
      // The number in the label is part of the match: exactly one store must be chosen by now.
      await press(application, '선택한 스토어 추가 (1)')
      await sees(application, '스마트스토어 연결')
      await sees(application, '로그인됨')
      await picture('store-added')
      // The page's texts are not enough: the store must also be in the list, managed by 'app'.
      const added = (await ask<StoreListRow[]>(application, 'stores.list()')).find(
        ({ title }) => title === storeToAdd.title,
      )
      if (added?.managedBy !== 'app') throw new Error('The backend does not know it')
      return added.title
    },
  },
  {
    name: 'setup-tasks-listed',
    async run({ application, picture }) {
      const card = `[...document.querySelectorAll('.attention-card')].find((one) =>
        one.querySelector('h4').textContent === '${storeToAdd.title}')`
      // Gives an empty list while the card is not there, so that polling goes on instead of
      // throwing.
      const stepsOf = `[...(${card}?.querySelectorAll('li strong') ?? [])].map((one) => one.textContent)`
      let steps: string[] = []
      // The list doesn't open by itself while a store is being added.
      const openList = `void (document.querySelector('.notification-centre').hidden &&
        document.querySelector('.todo-button:not([hidden])')?.click())`
      // This runs again at each attempt. The click happens only while the list is hidden, since a
      // second click could close it.
      const isListed = async () => {
        await application.page(openList)
        steps = await application.page<string[]>(stepsOf)
        return steps[0] === '오너클랜 계정 연결'
      }
      // The list does not open by itself over the screen that has added the store.
      const todo = `document.querySelector('.todo-button')`
      await application.page(`${todo}.ariaExpanded === 'true' || ${todo}.click()`)
      await until(isListed, 'the steps of the new store')
      // The first frame callback runs before the scrolled page is painted, the second one a frame
      // later, so the picture shows the card in place.
      await application.page(`(${card}.scrollIntoView(),
        new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn))))`)
      await picture('setup-tasks')
      return steps.join(', ')
    },
  },
]
