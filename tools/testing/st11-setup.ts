import { systemClock } from '../../main/base/clock'
import { filesIn } from '../../main/base/state-file'
import { St11Accounts } from '../../main/st11/accounts/st11-accounts'
import { openSt11Center } from '../../main/st11/center/st11-center'
import { openSt11Guard } from '../../main/st11/session'
import { hanaSt11, st11Store } from '../../stand-ins/seed'
import { standInSt11 } from '../../stand-ins/st11'
import { loginCookie, standInShell, type StandInShellOptions } from './stand-in-shell'

/**
 * The stand-in for 11번가, and a desktop on which the seeded store's account is logged in. Requests are not slowed down.
 * For tests and measurements of work in the seller office:
 *
 *     const setup = await st11Setup()
 *     await setup.center.orders.work(setup.storeId, { label: '주문 수집', priority: 'order' }, (page) => …)
 *     await setup.close()
 */
export async function st11Setup(options?: StandInShellOptions) {
  const st11 = standInSt11()
  const { dataFolder, shell, governor, close } = await standInShell(st11.sites, options)
  const guard = openSt11Guard(systemClock)
  const accounts = new St11Accounts({
    file: filesIn(dataFolder),
    clock: systemClock,
    governor,
    guard,
    shell,
    loginSignalChanged() {},
  })
  const { storeId, title } = st11Store
  accounts.setStores([{ storeId, title, marketplaceType: 'st11', credentials: { st11: st11Store.st11 } }])
  const slot = accounts.slots.create()
  const logIn = async () => {
    await shell.session(slot.partition).cookies.set(loginCookie(st11.logIn(hanaSt11.loginId)))
    await accounts.loggedIn(slot, await accounts.ask(slot, { login: true }))
    governor.markLoggedIn('st11', slot.slotId)
  }
  await logIn()
  const login = { open: false }
  const center = openSt11Center({ governor, guard, shell, accounts, isLoginOpen: () => login.open })
  return {
    ...st11,
    storeId,
    slot,
    shell,
    accounts,
    governor,
    /** Set `open` to act as if a login window were open. */
    loginWindow: login,
    center,
    isLoggedIn: () =>
      !governor.isLoggedOut('st11', slot.slotId) &&
      !accounts.isTwoFactor(slot.slotId) &&
      st11.sessions.has(hanaSt11.loginId),
    /** Logs the account in again, after a test has ended its login. */
    logInAgain: logIn,
    close,
  }
}
