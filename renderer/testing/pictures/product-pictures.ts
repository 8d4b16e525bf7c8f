/*
 * Shows the product page: its counts, a registration that runs or has ended, the reviews before
 * registering and deleting, and the missing settings. `openPage` is the common first step and
 * `review` builds on it for both reviews. A running registration is pushed to the open page, while
 * a finished one is the answer of a handler that the page asks for. The sample data come from
 * `registrationOf` and `someResult`.
 */
import type { Screen } from '../screen'
import type { Picture } from './pictures'
import { someBackend } from '../fake-backend'
import { registrationOf, someResult } from '../products'

const openPage = async (screen: Screen) => {
  await screen.press('상품관리')
  await screen.sees('센터 등록 제한')
}

/**
 * `box` is the option that asks for a list first and `submit` the button that then fetches it, so
 * they cannot be swapped. The awaited text is a fragment that both kinds of review contain,
 * without a number.
 */
const review = async (screen: Screen, box: string, submit: string) => {
  await openPage(screen)
  await screen.press(box)
  await screen.press(submit)
  await screen.sees('개 중')
}

export const productPictures: Picture[] = [
  { name: 'products', go: openPage },
  {
    name: 'products-many-stores',
    options: () => ({ backend: someBackend({ stores: 40 }) }),
    go: openPage,
  },
  {
    name: 'products-registering',
    async go(screen) {
      await openPage(screen)
      // Sent after the page is open, so the progress arrives as a live update. It is for
      // 'store-1', the store that has to be the selected one for it to show.
      await screen.tell('productRegistration', 'onUpdated', registrationOf('store-1'))
      await screen.sees('상품 등록 진행 중')
    },
  },
  {
    name: 'products-registered',
    options: () => ({
      handlers: {
        productRegistration: {
          // Answers for whichever store is asked, so the picture does not depend on the selected
          // one.
          get: (storeId) =>
            registrationOf(storeId, { state: 'done', finishedAt: Date.now(), result: someResult }),
        },
      },
    }),
    async go(screen) {
      await openPage(screen)
      // The 2 is the one failed and the one excluded product of `someResult`; change that sample
      // and this label changes too.
      await screen.press('실패·제외 목록 (2개)')
      await screen.sees('용량 정보가 없습니다')
    },
  },
  { name: 'register-review', go: (screen) => review(screen, '등록 전 목록 확인', '후보 10개 보기') },
  { name: 'delete-review', go: (screen) => review(screen, '삭제 전 목록 검토', '후보 10개 보기') },
  {
    name: 'product-settings',
    options: () => {
      const backend = someBackend()
      // Goes to each store, so the prompt to fill in the phone number shows whichever store is
      // selected.
      for (const store of backend.stores) store.registerSetupMissing = ['A/S 전화번호']
      return { backend }
    },
    async go(screen) {
      await openPage(screen)
      await screen.press('지금 입력')
      await screen.sees('필수 항목을 입력하세요')
    },
  },
]
