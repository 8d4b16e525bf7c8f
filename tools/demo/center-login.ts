import type { LoginStatus } from '../../shared/market/login'
import type { Application } from '../application'
import { ask } from './ask'
import { inMarketWindow, clickOn } from './page-actions'

/** Logs a store in at the SmartStore center as its seller does the first time: the form is filled in, a person sends it. */
export async function logInAtCenter(
  application: Application,
  { storeId, title }: { storeId: string; title: string },
  { commerceId, password }: { commerceId: string; password: string },
) {
  const literal = (...texts: string[]) => texts.map((text) => JSON.stringify(text)).join()
  await ask(application, `smartstore.saveCredential(${literal(storeId, commerceId, password)})`)
  const [{ state, message }] = await Promise.all([
    ask<LoginStatus>(application, `smartstore.login(${literal(storeId, title)})`),
    inMarketWindow({ application }, clickOn('로그인')),
  ])
  if (state !== 'logged-in') throw new Error(message ?? state)
}
