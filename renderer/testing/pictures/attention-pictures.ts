/*
 * Prepares the states in which the app asks for attention: open setup steps, notices, login
 * alerts, and the same with forty stores or very long names. Nearly all the work happens in
 * `options`, which changes a fresh fake backend before the page opens, while `go` mostly waits for
 * a text that proves the state is drawn. Helpers such as `leaveOpen` and `alertsOf` are handed
 * that backend, so the order of the changes counts. Several awaited labels contain numbers that
 * depend on the sample data.
 */
import { alertsOf, leaveOpen, someInbox } from '../attention'
import { someOrders } from '../orders'
import type { Picture } from './pictures'
import { someBackend } from '../fake-backend'

export const attentionPictures: Picture[] = [
  {
    name: 'attention',
    options: () => {
      const backend = someBackend()
      backend.inbox = someInbox()
      backend.update = { currentVersion: '1.8.0', status: 'ready', message: '재시작 필요', version: '1.9.0' }
      leaveOpen(backend, 'store-8', { hasOwnerclanPassword: false, centerSetupSaved: false })
      // This store is logged out here and also named by the alert card below. Keep the two ids
      // equal, or the list of tasks and the alert would speak of different stores.
      leaveOpen(backend, 'store-5', { login: 'logged-out' })
      backend.loginAlerts.cards = [
        {
          kind: 'logged-out',
          key: 'toss-1',
          market: 'toss',
          storeId: 'store-5',
          storeIds: ['store-5'],
          stores: ['은하잡화'],
        },
      ]
      return { backend }
    },
    go: (screen) => screen.sees('그다음:'),
  },
  {
    name: 'attention-notices',
    options: () => {
      const backend = someBackend()
      backend.inbox = someInbox()
      backend.update = { currentVersion: '1.8.0', status: 'ready', message: '재시작 필요', version: '1.9.0' }
      return { backend }
    },
    async go(screen) {
      // Both labels carry a count, 2 on the button and 3 in the opened list. Sample data that
      // changes either count makes this path fail.
      await screen.press('알림 2건')
      await screen.sees('모두 읽음 (3)')
    },
  },
  {
    name: 'attention-empty',
    // A single store with nothing added is enough for the empty state, whose button must read
    // zero.
    options: () => ({ backend: someBackend({ stores: 1 }) }),
    async go(screen) {
      await screen.press('알림 0건')
      await screen.sees('처리할 일이 없습니다')
    },
  },
  {
    name: 'attention-forty-stores',
    options: () => {
      const backend = someBackend({ stores: 40 })
      const logins = ['logged-out', 'error', 'wrong-account'] as const
      // The login state repeats after three stores and the setup flag after two, so the
      // combinations repeat after six. Index 0 is logged out with the setup saved, index 3 is
      // logged out without it.
      backend.stores.forEach(({ storeId }, index) =>
        leaveOpen(backend, storeId, { login: logins[index % 3], centerSetupSaved: index % 2 === 0 }),
      )
      // Has to follow the loop, because the cards are made from the backend as it stands at this
      // call. The progress of 2 out of 14 adds a check that is still under way.
      backend.loginAlerts = { cards: alertsOf(backend), progress: { current: 2, total: 14 } }
      return { backend }
    },
    go: (screen) => screen.sees('남은 설정'),
  },
  {
    name: 'long-names',
    options: () => {
      const backend = someBackend()
      // The titles hold literal tags and a running number from 1, so the names stay distinct:
      // index 0 ends in 1호점.
      for (const [index, store] of backend.stores.entries()) {
        store.title = `<b>아주아주길고긴이름을가진우리동네생활용품할인마트</b> ${index + 1}호점`
        store.convertedAt = Date.now()
      }
      // Orders are made again after the renaming, from the stores that now carry the long titles.
      backend.orders = someOrders(backend.stores)
      backend.inbox = someInbox()
      return { backend }
    },
    async go(screen) {
      await screen.press('할 일 4건')
      // Waits for the tag as visible characters. If a title were ever inserted as markup, `<b>`
      // would vanish from the text and this step would fail.
      await screen.sees('센터에서 처리 · <b>아주')
    },
  },
  {
    name: 'login-alerts',
    options: () => {
      const backend = someBackend()
      // Shows five kinds of card at once. The first has one store id but three store names, as for
      // a login that several stores share, and the blocked one has no store id at all. Its `until`
      // is built from local date parts, so it means 15:05 on the clock of the machine that runs
      // this.
      backend.loginAlerts = {
        cards: [
          {
            kind: 'two-factor',
            key: 'naver-1',
            market: 'naver',
            storeId: 'store-1',
            storeIds: ['store-1'],
            stores: ['달토끼상점', '구름살림', '별빛주방'],
          },
          {
            kind: 'wrong-password',
            key: 'toss-1',
            market: 'toss',
            storeId: 'store-3',
            storeIds: ['store-3'],
            stores: ['별빛주방'],
          },
          {
            kind: 'blocked',
            key: 'st11',
            market: 'st11',
            stores: ['고래공구'],
            code: '429',
            until: new Date(2026, 2, 11, 15, 5).getTime(),
          },
          { kind: 'ownerclan', key: 'oc-1', storeId: 'store-2', stores: ['구름살림'] },
          { kind: 'ownerclan-balance', key: 'oc-2', storeId: 'store-4', stores: ['솔방울캠핑'] },
        ],
      }
      return { backend }
    },
    go: (screen) => screen.sees('본인인증 필요'),
  },
]
