/*
 * Pictures the frame around the daily work: signing in and up, a lost connection, the home page,
 * the account, and the states of the app on this computer. Each entry changes either the backend
 * data or a handler, then waits for a text that only makes sense in that state. `signedOut`
 * supplies the backend for the pages before a login. The first entry differs, since it runs a
 * script in the page to show the controls.
 */
import controls from '../controls?text'
import { refusing } from '../screen'
import type { Picture } from './pictures'
import { someBackend } from '../fake-backend'

/**
 * Makes a new backend on each call, so concurrent tests share no data. `user` comes after the
 * spread because the later value wins.
 */
const signedOut = () => ({ ...someBackend(), user: undefined })

/**
 * The imported text is pasted in front of `.showControls()`, so it must be one expression whose
 * value has that method; a trailing semicolon would break the evaluated script.
 */
export const framePictures: Picture[] = [
  { name: 'controls', go: (screen) => screen.page.evaluate(`${controls}.showControls()`) },
  {
    name: 'no-connection',
    // Refuses the restoring of the session, the request that stands between the start and the
    // first page, so the retry button is what remains.
    options: () => ({ handlers: { auth: { restore: refusing('NETWORK', '서버에 연결하지 못했습니다.') } } }),
    go: (screen) => screen.sees('다시 시도'),
  },
  {
    name: 'sign-in',
    options: () => ({
      backend: signedOut(),
      handlers: {
        auth: { savedCredential: () => ({ email: 'seondal@example.com', password: 'moon-rabbit' }) },
      },
    }),
    async go(screen) {
      // Waits until the email field has the focus before the session expires. The notice then
      // arrives on a form that has settled.
      await screen.holds(`document.activeElement.name === 'email'`)
      await screen.tell('auth', 'onExpired')
      await screen.sees('세션이 만료되었습니다')
    },
  },
  {
    name: 'sign-up',
    options: () => ({ backend: signedOut() }),
    async go(screen) {
      await screen.press('회원가입')
      await screen.sees('코벨라 회원가입')
    },
  },
  { name: 'home', go: (screen) => screen.sees('절전 방지') },
  {
    name: 'forty-stores',
    options: () => {
      const backend = someBackend({ stores: 40 })
      // `set` returns the map, which allows the chain. The three states differ so that one picture
      // covers each of them.
      backend.logins.set('store-3', 'error').set('store-4', 'wrong-account').set('store-5', 'logged-out')
      for (const [index, state] of (['error', 'wrong-account', 'logged-out'] as const).entries()) {
        // Gives the same states in the same order to the order collections at positions 2, 3 and
        // 4: index 0 puts 'error' at position 2. The check below skips a position that does not
        // exist.
        const collection = backend.orders.stores[index + 2]
        if (collection) collection.state = state
      }
      // With `?? {}` the change lands on a throwaway object if there are fewer than eight stores,
      // and the wait for the missing-information text would then fail.
      Object.assign(backend.stores[7] ?? {}, { missingInfo: ['오너클랜 계정'] })
      return { backend }
    },
    async go(screen) {
      await screen.press('스토어')
      await screen.sees('필수 정보 입력 필요')
    },
  },
  {
    name: 'account',
    async go(screen) {
      await screen.press('김선달')
      await screen.press('내 계정')
      await screen.sees('비밀번호 변경')
    },
  },
  {
    name: 'launch-question',
    options: () => {
      const backend = someBackend()
      backend.settings.launchAtLoginAsked = false
      return { backend }
    },
    go: (screen) => screen.sees('자동으로 실행할까요?'),
  },
  {
    name: 'monitoring',
    options: () => {
      const backend = someBackend()
      // Changes the existing lease in place and keeps its other fields. Both owner flags go to
      // false together, and the label is the name that `go` waits for.
      Object.assign(backend.lease, { owner: false, isOwner: false, ownerLabel: '가게 노트북' })
      backend.update = { currentVersion: '1.8.0', status: 'ready', message: '재시작 필요', version: '1.9.0' }
      // Stored values are strings, hence 'true' in quotes.
      return { backend, stored: { 'kovela.navCollapsed': 'true' } }
    },
    go: (screen) => screen.sees('가게 노트북에서'),
  },
]
