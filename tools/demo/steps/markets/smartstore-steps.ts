/*
 * Logs in at the center, then checks that the login outlasts a restart, serves two stores, gives
 * access to the address book and can be renewed with a second factor. The steps share one running
 * application and one account, so they must run in this order: the first makes the login that the
 * others build on. endLogin ends it from the center's side, which forces a renewal.
 */
import { hanaNaver, stores } from '../../../../stand-ins/seed'
import type { NaverAddressBookView } from '../../../../shared/smartstore/address-book'
import { until } from '../../../until'
import { ask } from '../../ask'
import { isLoggedIn, logInAtCenter, loginStateOf, renewedAlone, restartSignedIn } from '../../center-login'
import { inMarketWindow, clickOn } from '../../page-actions'
import type { Demo, Step } from '../step'

const [living, camping] = stores
const LOGIN_PAGE = 'GET /login'

/** The login ends at the center. */
const endLogin = ({ standIns }: Demo) =>
  standIns.smartstore.center.events.get('login-ends')?.run({ naverId: hanaNaver.naverId })

export const smartstoreSteps: readonly Step[] = [
  {
    name: 'smartstore-logged-in',
    async run(demo) {
      await logInAtCenter(demo.application, living, hanaNaver.commerceId, hanaNaver.password)
      endLogin(demo)
      return renewedAlone(demo, living)
    },
  },
  {
    name: 'login-survives-restart',
    async run(demo) {
      const [, accountsSite] = demo.standIns.smartstore.sites
      // Requests for the login page are counted at the site itself. An unchanged count after the
      // restart shows that the old login was used, and not a new one made quickly.
      const before = accountsSite?.calls(LOGIN_PAGE).length
      await restartSignedIn(demo)
      await until(isLoggedIn(demo, living), 'still logged in')
      if (accountsSite?.calls(LOGIN_PAGE).length !== before) throw new Error('It had to log in again')
      return loginStateOf(demo, camping)
    },
  },
  {
    name: 'two-stores-one-account',
    // The titles are gathered in the order of opening and compared in that order, so a window that
    // stayed with the first store would give the same title twice and fail.
    async run(demo) {
      const names: unknown[] = []
      for (const { storeId } of [living, camping]) {
        // They share a window.
        await ask(demo.application, `smartstore.openInCenter(${JSON.stringify(storeId)})`)
        const script = 'document.querySelector("h1").textContent'
        names.push(await demo.application.ask('market.run', { script }))
      }
      if (names.join() !== [living.title, camping.title].join()) throw new Error(`It showed ${names.join()}`)
      return names.join(', ')
    },
  },
  {
    name: 'address-chosen',
    async run({ application }) {
      const storeId = JSON.stringify(living.storeId)
      const read = () => ask<NaverAddressBookView>(application, `stores.naverAddresses(${storeId})`)
      const [address] = (await read()).releaseAddresses
      if (address === undefined) throw new Error('The center has no address')
      // Only the id of the first release address is saved. The book is then read afresh, so the
      // check sees what was kept and not what was sent.
      await ask(application, `stores.saveNaverAddresses(${storeId}, { releaseAddressId: ${address.id} })`)
      if ((await read()).selection.releaseAddressId !== address.id) throw new Error('It was not kept')
      return address.alias
    },
  },
  {
    name: 'two-factor-shown',
    async run(demo) {
      const account = demo.standIns.smartstore.account(hanaNaver.naverId)
      // The mode must change before the login ends, so that the renewal after the restart meets
      // the second factor.
      account.mode = 'two-factor'
      endLogin(demo)
      await restartSignedIn(demo)
      // A visible window is the sign that the person is needed.
      const isShown = async () =>
        (await demo.application.ask('market.windows')).some(({ visible }) => visible)
      const start = performance.now()
      await until(isShown, 'the person sees the second factor')
      const took = Math.round((performance.now() - start) / 1000)
      // The number and the click form one expression, and the comma makes sure that the field is
      // filled before the button is pressed.
      await inMarketWindow(
        demo,
        `(document.querySelector('[name=number]').value = '123456', ${clickOn('확인')})`,
      )
      await until(isLoggedIn(demo, living), 'logged in with the second factor')
      // The account is shared, so later logins would ask for the number again if this stayed as it
      // was.
      account.mode = 'ok'
      // Whole seconds, so 2600 ms reads as "after 3 s".
      return `after ${took} s`
    },
  },
]
