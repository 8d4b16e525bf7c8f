/*
 * Leads the store page through its settings, shipping lists, login troubles, deletion and the ways
 * to add a store of each market. The stored key `kovela.selectedStore` decides before the page
 * opens which store is shown, so an entry gets another market without clicking through the list.
 * Handlers replace single answers of the backend, such as a refused list or the accounts behind a
 * new login. The paths that add a store share their first steps and part at the choice of the
 * market.
 */
import { someNaverAccounts, someSt11Login, someTossLogin } from '../center-accounts'
import { refusing } from '../screen'
import type { Picture } from './pictures'
import { someBackend } from '../fake-backend'

/**
 * Without this handler the same clicks end at the request to log in, as in `add-login`; with it
 * there are accounts to choose from.
 */
const withAccounts = () => ({ handlers: { smartstore: { listAccountChannels: someNaverAccounts } } })

/**
 * The times in it are plain text and do not follow the clock, so the picture stays the same from
 * run to run. `store-blocked` waits for a phrase from its middle; keep that phrase when the text
 * changes.
 */
const blockedBySt11 =
  '11번가가 이 인터넷 주소(IP 203.0.113.7)의 접속을 차단했습니다(Cloudflare 1006). 같은 인터넷을 쓰는 PC에서는 11번가 작업을 할 수 없습니다. 다른 인터넷(휴대폰 핫스팟 등)으로 연결하거나 11번가 셀러오피스에 차단 해제를 요청하세요. (Ray ID 8f2a3c) 14:05에 이미 다시 확인했습니다. 14:10 이후에 다시 누르거나, 14:35 이후 자동 확인을 기다리세요.'

/** Scrolls to the lists in which the shipping of this store is chosen. */
const shipping = (storeId: string, name: string): Picture => ({
  name,
  options: () => ({ stored: { 'kovela.selectedStore': storeId } }),
  async go(screen) {
    await screen.press('스토어')
    // The shipping button is pressed only after the lists have been loaded, so the picture does
    // not show them half filled.
    await screen.sees('불러왔습니다')
    await screen.press('배송 설정')
  },
})

/**
 * The first three entries take the same steps and differ only in the selected store, which brings
 * up the shipping lists of another market.
 */
export const storePictures: Picture[] = [
  shipping('store-1', 'store-shipping'),
  shipping('store-5', 'store-shipping-toss'),
  shipping('store-7', 'store-shipping-st11'),
  {
    name: 'toss-templates-none',
    // Both lists and the selection are empty, but present: the request succeeds and there is
    // simply nothing to choose.
    options: () => ({
      stored: { 'kovela.selectedStore': 'store-5' },
      handlers: { stores: { tossTemplates: () => ({ delivery: [], returns: [], selection: {} }) } },
    }),
    async go(screen) {
      await screen.press('스토어')
      await screen.sees('불러왔습니다')
      await screen.press('배송 설정')
      await screen.press('새 양식 만들기')
      await screen.sees('새 교환반품 양식 만들기')
      // The form is opened and left again, so the picture shows the page behind it. Opening it on
      // the way still proves that the form can be reached.
      await screen.press('취소')
      await screen.sees('토스쇼핑 파트너스 양식 관리 바로가기')
    },
  },
  {
    name: 'store-settings',
    options: () => {
      const backend = someBackend()
      // The selected store is the logged-out one, which gives the login request on the right page.
      // The other two states belong to stores that are not selected.
      backend.logins.set('store-5', 'logged-out').set('store-3', 'error').set('store-4', 'wrong-account')
      return {
        backend,
        stored: { 'kovela.selectedStore': 'store-5' },
        handlers: { smartstore: { getCredential: () => ({ username: 'eunha@example.com' }) } },
      }
    },
    async go(screen) {
      await screen.press('스토어')
      await screen.sees('자동입력: eunha@example.com')
      await screen.sees('토스쇼핑 로그인이 필요합니다')
    },
  },
  {
    name: 'store-account',
    options: () => ({ backend: someBackend({ stores: 1 }) }),
    async go(screen) {
      await screen.press('스토어')
      await screen.press('계정 저장')
      await screen.sees('아이디 또는 이메일')
    },
  },
  {
    name: 'store-delete',
    async go(screen) {
      await screen.press('스토어')
      await screen.press('스토어 삭제')
      // Stops after the name is typed and does not confirm, so the question is still open when the
      // picture is taken and nothing is deleted.
      await screen.type('삭제할 스토어 이름', '달토끼상점')
    },
  },
  {
    // The longest message that a connection shows: what helps, and when it is tried again.
    name: 'store-blocked',
    options: () => ({
      backend: someBackend(),
      stored: { 'kovela.selectedStore': 'store-7' },
      handlers: {
        smartstore: {
          // Only the selected store reports the block. The others answer as logged in, so the
          // trouble stands out against a normal list.
          status: (storeId) =>
            storeId === 'store-7'
              ? { state: 'error', message: blockedBySt11, sessionLabel: '11번가 계정 1' }
              : { state: 'logged-in' },
        },
      },
    }),
    async go(screen) {
      await screen.press('스토어')
      await screen.sees('휴대폰 핫스팟')
    },
  },
  {
    name: 'stores-empty',
    // The backend has no stores, but the first request for the list fails. This keeps a failed
    // request apart from an empty list, and the path shows one after the other.
    options: () => ({
      backend: someBackend({ stores: 0 }),
      handlers: { stores: { list: refusing('NETWORK', '서버에 연결하지 못했습니다.') } },
    }),
    async go(screen) {
      await screen.press('스토어')
      await screen.sees('서버에 연결하지 못했습니다.')
      // The answer has to be exchanged before the retry is pressed, or the second request would be
      // refused like the first. An empty list then leads to the invitation to connect a store.
      screen.answer({ stores: { list: () => [] } })
      await screen.press('다시 시도')
      await screen.sees('스토어를 연결하세요')
    },
  },
  {
    name: 'add-login',
    async go(screen) {
      await screen.press('스토어')
      await screen.press('+ 스토어 추가')
      await screen.press('스마트스토어')
      await screen.sees('스마트스토어센터에 로그인하세요')
    },
  },
  {
    name: 'add-smartstore',
    options: withAccounts,
    async go(screen) {
      await screen.press('스토어')
      await screen.press('+ 스토어 추가')
      await screen.press('스마트스토어')
      await screen.press('초승달문구 선택')
    },
  },
  {
    name: 'add-toss',
    // The login offers two shops, so one must be picked, and creating the store is refused as a
    // duplicate. The path thus ends in the failure message after each earlier step has worked.
    options: () => ({
      handlers: {
        toss: { loginNewAccount: () => someTossLogin('은하문구', '새벽시장') },
        stores: { create: refusing('DUPLICATE_APP_STORE', 'conflict') },
      },
    }),
    async go(screen) {
      await screen.press('스토어')
      await screen.press('+ 스토어 추가')
      await screen.press('토스쇼핑')
      await screen.press('토스쇼핑 파트너스 로그인')
      await screen.press('새벽시장 선택')
      await screen.press('선택한 상점 추가')
      // Waits for the start of the message only, so the wording of the reason after the colon can
      // change.
      await screen.sees('추가 실패:')
    },
  },
  {
    name: 'add-11st',
    // The login handler answers at once with an account, which replaces the real login window in
    // this path.
    options: () => ({ handlers: { st11: { loginNewAccount: someSt11Login } } }),
    async go(screen) {
      await screen.press('스토어')
      await screen.press('+ 스토어 추가')
      await screen.press('11번가')
      await screen.press('11번가 셀러오피스 로그인')
      await screen.sees('11번가 스토어를 불러왔습니다.')
    },
  },
]
