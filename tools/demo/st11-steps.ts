import { hanaSt11, st11Store } from '../../stand-ins/seed'
import type { LoginStatus } from '../../shared/market/login'
import { until } from '../until'
import { ask } from './ask'
import { clickOn, inMarketWindow } from './page-actions'
import type { Demo, Step } from './steps'

const { storeId, title } = st11Store
/**
 * Builds the argument list of a call as quoted text: a and b become "a","b".
 */
const literal = (...texts: string[]) => texts.map((text) => JSON.stringify(text)).join()

/**
 * Returns a check that until can repeat. It takes the application out of the demo when it is made,
 * so it is made after the restart.
 */
const isLoggedIn =
  ({ application }: Demo) =>
  async () =>
    (await ask<LoginStatus>(application, `smartstore.status(${literal(storeId)})`)).state === 'logged-in'

export const st11Steps: readonly Step[] = [
  {
    name: 'st11-logged-in',
    async run(demo) {
      const { application, standIns } = demo
      const { loginId, password } = hanaSt11
      await ask(application, `smartstore.saveCredential(${literal(storeId, loginId, password)})`)
      // The login and the click in its window run together, because waiting for the login first
      // would leave nobody to press the button.
      const [{ state, message }] = await Promise.all([
        ask<LoginStatus>(application, `smartstore.login(${literal(storeId, title)})`),
        inMarketWindow(demo, clickOn('로그인')),
      ])
      if (state !== 'logged-in') throw new Error(message ?? state)

      // The login ends at the market's side before the restart, so the store has to be logged in
      // anew.
      standIns.st11.login.events.get('login-ends')?.run({ loginId })
      await demo.restart()
      await ask(demo.application, 'auth.restore()')
      const start = performance.now()
      await until(isLoggedIn(demo), 'logged in without a person')
      const shown = (await demo.application.ask('market.windows')).find(({ visible }) => visible)
      if (shown) throw new Error(`${shown.title} was shown`)
      return `again after ${Math.round(performance.now() - start)} ms`
    },
  },
]
