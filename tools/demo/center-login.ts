import type { LoginStatus } from '../../shared/market/login'
import type { Application } from '../application'
import { until } from '../until'
import { ask } from './ask'
import { inMarketWindow, clickOn } from './page-actions'
import type { Demo } from './steps/step'

/** Logs a store in at its center as its seller does the first time: the form is filled in, a person sends it. */
export async function logInAtCenter(
  application: Application,
  { storeId, title }: { storeId: string; title: string },
  username: string,
  password: string,
) {
  const literal = (...texts: string[]) => texts.map((text) => JSON.stringify(text)).join()
  await ask(application, `smartstore.saveCredential(${literal(storeId, username, password)})`)
  const [{ state, message }] = await Promise.all([
    ask<LoginStatus>(application, `smartstore.login(${literal(storeId, title)})`),
    inMarketWindow({ application }, clickOn('로그인')),
  ])
  if (state !== 'logged-in') throw new Error(message ?? state)
}

export const loginStateOf = async ({ application }: Demo, { storeId }: { storeId: string }) =>
  (await ask<LoginStatus>(application, `smartstore.status(${JSON.stringify(storeId)})`)).state

export const isLoggedIn = (demo: Demo, store: { storeId: string }) => async () =>
  (await loginStateOf(demo, store)) === 'logged-in'

/** Restarts the application, which then looks at all logins. */
export async function restartSignedIn(demo: Demo) {
  await demo.restart()
  await ask(demo.application, 'auth.restore()')
}

/** Restarts the application after a store's login has ended, and waits until it has logged in without a person. */
export async function renewedAlone(demo: Demo, store: { storeId: string }): Promise<string> {
  await restartSignedIn(demo)
  const start = performance.now()
  await until(isLoggedIn(demo, store), 'logged in without a person')
  const took = Math.round(performance.now() - start)
  const windows = () => demo.application.ask('market.windows')
  const shown = (await windows()).find(({ visible }) => visible)
  if (shown) throw new Error(`${shown.title} was shown`)
  // Nothing else is done in the store before.
  await until(async () => (await windows()).length === 0, 'its window has closed')
  return `${took} ms`
}
