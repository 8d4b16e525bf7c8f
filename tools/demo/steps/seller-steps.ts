import type { InboxSnapshot } from '../../../shared/notices/notice-record'
import type { NaverAccountView } from '../../../shared/smartstore/accounts'
import { seller, stores } from '../../../stand-ins/seed'
import type { Application } from '../../application'
import { until } from '../../until'
import { ask } from '../ask'
import { restartSignedIn } from '../center-login'
import type { Step } from './step'

const literal = (...texts: string[]) => texts.map((text) => JSON.stringify(text)).join()

/** What AI programs of the present seller must present. */
const tokenOf = async (application: Application) =>
  (await ask<{ token: string }>(application, 'mcp.connection()')).token

/** What the seller finds on this computer: notices, to-dos, and the stores of the accounts that are logged in. */
async function foundBy(application: Application) {
  const { notifications, tasks } = await ask<InboxSnapshot>(application, 'notifications.get()')
  const accounts = await ask<NaverAccountView[]>(application, 'smartstore.listAccountChannels()')
  return {
    notices: notifications.map(({ notificationId }) => notificationId),
    tasks: tasks.map(({ taskId }) => taskId),
    stores: accounts.flatMap(({ channels }) => channels.map(({ name }) => name)),
  }
}

/** A window that is hidden or shown loads its page anew. */
const hasPage = (application: Application) =>
  until(async () => (await application.page('typeof kovela')) === 'object', 'the page works')

/** Two sellers on one computer, and one seller who is signed out from another computer. */
export const sellerSteps: readonly Step[] = [
  {
    name: 'sellers-apart',
    async run(demo) {
      const { application } = demo
      await ask(application, 'auth.restore()')
      const before = await foundBy(application)
      if (before.stores.length === 0 || before.notices.length === 0)
        throw new Error('There is nothing to find')
      const token = await tokenOf(application)
      await ask(application, `smartstore.openInCenter(${literal(stores[0].storeId)})`)
      await ask(application, 'auth.signOut()')
      const other = ['dori@dorihome.example', 'dori-kovela-1!', '이도리', '010-0000-5678']
      await ask(application, `auth.signUp(${literal(...other)}, false)`)
      const found = await foundBy(application)
      const { isOwner } = await ask<{ isOwner: boolean }>(application, 'automation.status()')
      if (isOwner) throw new Error('The computer works for a seller who is logged in to no store')
      if ((await tokenOf(application)) === token) throw new Error('AI programs of the first work on')
      const windows = await application.ask('market.windows')
      if (windows.length > 0) throw new Error(`The next seller sees ${windows[0]?.title}`)
      const common = found.notices.filter((id) => before.notices.includes(id))
      if (common.length + found.tasks.length + found.stores.length > 0) {
        throw new Error(`The next seller finds ${JSON.stringify({ ...found, notices: common })}`)
      }
      await ask(application, 'auth.signOut()')
      await ask(application, `auth.signIn(${literal(seller.email, seller.password)}, true)`)
      await restartSignedIn(demo)
      const after = await foundBy(demo.application)
      const lost = before.notices.find((id) => !after.notices.includes(id))
      if (lost ?? after.stores.join() !== before.stores.join())
        throw new Error('The first has lost something')
      return `${after.stores.length} stores, ${after.notices.length} notices`
    },
  },
  {
    name: 'signed-out-elsewhere-told',
    async run(demo) {
      const { application, standIns } = demo
      const title = '다시 로그인해 주세요'
      await application.ask('window.hide')
      await hasPage(application)
      const { account } = standIns.backend
      // The password is changed on another computer, which ends all other sessions.
      account.password = 'hana-kovela-2!'
      standIns.backend.trigger('end-sessions')
      // One of the calls that the application makes by itself meets it, or this one. Then the page leaves.
      await application.page('kovela.auth.profile()').catch(() => {})
      await until(async () => (await application.ask('popups.shown')).includes(title), 'a popup says it')
      await application.ask('popups.click', { title })
      // The home may still be there, and leaves any moment.
      const asksForLogin = () =>
        application.page(`document.querySelector('form [type=password]') !== null`).catch(() => false)
      await until(asksForLogin, 'the page asks who the seller is')
      await demo.picture('signed-out-elsewhere')
      account.password = seller.password
      await ask(application, `auth.signIn(${literal(seller.email, seller.password)}, true)`)
      await restartSignedIn(demo)
      return title
    },
  },
]
