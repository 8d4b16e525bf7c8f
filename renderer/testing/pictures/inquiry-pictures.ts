/*
 * Shows the customer inquiries in their states: being answered, changed meanwhile, already
 * answered, uncertain, loading, failing and empty. `open` is the common way in and uses the
 * keyboard, and the entries go on from the list it leaves on the screen. States that exist from
 * the start are put into the fake backend by `options`; the change during typing is pushed to the
 * open page instead. Some entries need nothing after `open`, as their whole difference lies in the
 * data.
 */
import { MINUTE } from '../../../shared/base/time'
import { someBackend } from '../fake-backend'
import { someInquiries } from '../inquiries'
import type { Picture } from './pictures'
import type { Screen } from '../screen'

/**
 * The name is awaited first because the keys go to the page itself: pressed before it has loaded,
 * g and q would be lost. They form a sequence, so their order matters.
 */
const open = async (screen: Screen) => {
  await screen.sees('이몽룡')
  await screen.page.keyboard.press('g')
  await screen.page.keyboard.press('q')
  await screen.sees('문의 목록')
}

export const inquiryPictures: Picture[] = [
  {
    name: 'inquiries',
    async go(screen) {
      await open(screen)
      // Enter has to come before the typing, since the text goes to whatever has the focus.
      // Without it the letters could act as shortcuts, like the g and q above.
      await screen.page.keyboard.press('Enter')
      await screen.page.keyboard.type(
        '안녕하세요, 고객님. 불편을 드려 죄송합니다. 오늘 아이보리로 다시 보내 드리겠습니다.',
      )
    },
  },
  {
    name: 'inquiries-changed',
    async go(screen) {
      await open(screen)
      await screen.page.keyboard.press('Enter')
      await screen.page.keyboard.type('네, 오늘 다시 보내 드리겠습니다.')
      // Read only after the reply has been typed, so the update below meets a draft that is
      // already there.
      const { inquiries } = screen.backend
      const [first, ...others] = inquiries.inquiries
      // An empty list ends the path without the update; the check also tells TypeScript that
      // `first` exists.
      if (first === undefined) return
      const question = `${first.question}\n\n아니요, 그냥 취소할게요.`
      // The first inquiry keeps its id and other fields and only its question grows, so the page
      // gets a newer form of the same inquiry and not a new one. The snapshot itself is a copy;
      // the backend's own list stays unchanged.
      await screen.tell('inquiries', 'onUpdated', {
        ...inquiries,
        inquiries: [{ ...first, question }, ...others],
      })
      await screen.sees('그냥 취소할게요')
    },
  },
  {
    name: 'inquiries-answered',
    async go(screen) {
      await open(screen)
      await screen.press('답변 완료 7일')
      await screen.sees('등록된 답변')
    },
  },
  {
    name: 'inquiries-uncertain',
    options() {
      const backend = someBackend()
      // Marks the first inquiry as one whose earlier reply may or may not have arrived, with a
      // retry allowed. That is why pressing the reply button below leads to a confirmation first.
      Object.assign(backend.inquiries.inquiries[0] ?? {}, {
        uncertain: true,
        retryAllowed: true,
        secret: true,
      })
      return { backend }
    },
    async go(screen) {
      await open(screen)
      await screen.page.keyboard.press('Enter')
      await screen.page.keyboard.type('오늘 다시 보내 드리겠습니다.')
      await screen.press('답변 등록')
      await screen.sees('답변 재등록 확인')
    },
  },
  {
    name: 'inquiries-trouble',
    options() {
      const backend = someBackend({ stores: 40 })
      const inquiries = someInquiries(backend.stores, backend.orders.orders, 2000)
      for (const [index, store] of inquiries.stores.entries()) {
        // The two tests can meet, and the later one wins: position 0 is logged out, position 1 has
        // the error, and position 15 passes both and ends with the error.
        if (index % 3 === 0) Object.assign(store, { state: 'logged-out' })
        if (index % 7 === 1) {
          const message = '문의 수집에 실패했습니다. 잠시 후 다시 수집하세요.'
          // Sets the retry six minutes ahead of now, so it still lies in the future when the
          // picture is drawn.
          Object.assign(store, { state: 'error', message, retryAt: Date.now() + 6 * MINUTE })
        }
      }
      // Assigned after the loop, with the stores it changed; the spread copies the snapshot but
      // keeps those same store objects.
      backend.inquiries = { ...inquiries, manualOnly: true }
      return { backend }
    },
    go: open,
  },
  {
    name: 'inquiries-loading',
    options() {
      const backend = someBackend()
      // Turns the stores into progress rows, renaming `marketplaceType` to `market`. Positions 0
      // and 1 are done, 2 is being collected and the rest wait.
      const stores = backend.stores.map(({ storeId, title, marketplaceType: market }, index) => ({
        storeId,
        title,
        market,
        state: index < 2 ? ('done' as const) : index === 2 ? ('collecting' as const) : ('queued' as const),
        count: 0,
      }))
      // A first run with nothing to show yet: the inquiries and the finished stores are empty, and
      // only `progress` knows the stores. It began 20 seconds ago, so the elapsed time is not
      // zero.
      backend.inquiries = {
        running: true,
        full: true,
        stores: [],
        inquiries: [],
        manualOnly: false,
        progress: { startedAt: Date.now() - 20_000, full: true, phase: 'stores', stores },
      }
      return { backend }
    },
    go: open,
  },
  {
    name: 'inquiries-empty',
    options() {
      const backend = someBackend()
      // Empties only the inquiries. The stores stay, so this means that nobody has asked, not that
      // no store is connected.
      backend.inquiries.inquiries = []
      return { backend }
    },
    go: open,
  },
  {
    name: 'inquiry-settings',
    async go(screen) {
      await open(screen)
      await screen.press('문의 설정')
      await screen.sees('받을 휴대폰 번호')
    },
  },
  {
    name: 'reply-templates',
    async go(screen) {
      await open(screen)
      await screen.press('⚙ 답변 템플릿 관리')
      await screen.sees('문구 추가')
    },
  },
]
