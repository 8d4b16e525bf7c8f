/*
 * Checks what happens when the seller uses two computers, and that quitting leaves no process
 * behind. A second application signs in to the same account with its own data, and the steps
 * compare what both know about settings and about who does the automatic work. Only one of them
 * may be the owner of that work. Each step quits its second computer at the end, and a step that
 * quits the first starts it again for the next.
 */
import { recordOf } from '../../../shared/base/checks'
import { hanaToss, seller, stores, tossStore } from '../../../stand-ins/seed'
import type { AppSettings } from '../../../shared/account/settings-record'
import type { Application } from '../../application'
import { messageOf } from '../../../main/base/errors'
import { until } from '../../until'
import { ask } from '../ask'
import { logInAtCenter } from '../center-login'
import type { Demo, Step } from './step'

/** A second computer of the same seller, which is logged in to no store. */
async function secondComputer(demo: Demo): Promise<Application> {
  const second = demo.launch('second')
  // The new computer has no session yet, so it signs in before a step asks it for anything.
  await ask(second, `auth.signIn(${JSON.stringify(seller.email)}, ${JSON.stringify(seller.password)}, true)`)
  return second
}

const isOwner = async (application: Application) =>
  (await ask<{ isOwner: boolean }>(application, 'automation.status()')).isOwner

const settingsOf = (application: Application) => ask<AppSettings>(application, 'app.getSettings()')

const repliesOf = async (application: Application) => (await settingsOf(application)).inquiryQuickReplies

const isRunning = (pid: number) => {
  try {
    // Signal 0 sends nothing and only checks that the process exists. The call throws when there
    // is none, which the catch turns into false.
    return process.kill(pid, 0)
  } catch {
    return false
  }
}

export const computerSteps: readonly Step[] = [
  {
    name: 'stores-listed',
    async run({ application }) {
      const listed = await ask<{ title: string }[]>(application, 'stores.list()')
      // Only a missing store makes the step fail, further rows in the list do not.
      const missing = stores.find(({ title }) => !listed.some((row) => row.title === title))
      if (missing) throw new Error(`${missing.title} is not in the list`)
      return listed.length
    },
  },
  {
    name: 'settings-synced',
    async run(demo) {
      const { application } = demo
      await ask(application, `app.setSettings({ inquiryQuickReplies: ['감사합니다.'] })`)
      const second = await secondComputer(demo)
      await until(
        async () => (await repliesOf(second))[0] === '감사합니다.',
        'the first change on the second',
      )
      // The second changes another setting than the first did, so each change has to arrive
      // without undoing the other.
      await ask(second, `app.setSettings({ autoCancelDefault: false })`)
      // The change has to be at the backend before the first computer saves again, or that save
      // would have nothing to bring along.
      await until(
        async () => demo.standIns.backend.account.appSettings.settings?.autoCancelDefault === false,
        'the second change at the backend',
      )
      // Saving a setting also brings the changes of other computers.
      await ask(application, `app.setSettings({ inquiryQuickReplies: ['고맙습니다.'] })`)
      await until(
        async () => !(await settingsOf(application)).autoCancelDefault,
        'the second change on the first',
      )
      await second.quit()
      return '2 computers'
    },
  },
  {
    name: 'settings-kept-off',
    async run(demo) {
      const [{ storeId }] = stores
      const { appSettings } = demo.standIns.backend.account
      // A missing value equals neither true nor false, so waiting for off does not end before the
      // store's entry is there.
      const isThere = (enabled: boolean) =>
        recordOf(recordOf(appSettings.settings?.autoOrderStores)[storeId]).enabled === enabled
      const orderOf = async (application: Application) =>
        (await settingsOf(application)).autoOrderStores[storeId]
      /** Changes the store's automatic ordering as the seller does on this computer. */
      const change = async (application: Application, what: object) => {
        // The setting is sent as a whole, built from what this computer knows. A change of the
        // margin therefore also carries its idea of enabled, even an outdated one.
        const { autoOrderStores } = await settingsOf(application)
        const next = { ...autoOrderStores, [storeId]: { ...autoOrderStores[storeId], ...what } }
        await ask(application, `app.setSettings(${JSON.stringify({ autoOrderStores: next })})`)
      }
      await change(demo.application, { enabled: true, minMarginRate: 10, enabledAt: 1 })
      await until(() => isThere(true), 'the first has switched it on')
      // It reads the settings when somebody signs in, and then every minute.
      const second = await secondComputer(demo)
      // The second must have seen the store switched on before the backend fails. Only then does
      // it hold the old value that must not win later.
      await until(async () => (await settingsOf(second)).autoOrderStores[storeId]?.enabled, 'on on both')

      // While the settings calls fail with 503, the new margin stays on the second computer.
      const heal = demo.standIns.backend.site.fail('* /app-settings', { status: 503 })
      await change(second, { minMarginRate: 25 })
      heal()
      // The first now has the store off with a margin of 10, and the second still has it on with
      // 25.
      await change(demo.application, { enabled: false })
      await until(() => isThere(false), 'the first has switched it off')
      // Each saved change also brings those of other computers at once.
      await ask(second, `app.setSettings({ inquiryQuickReplies: ['내일 보냅니다.'] })`)
      await until(async () => (await orderOf(second))?.enabled === false, 'off on the second')
      await ask(demo.application, `app.setSettings({ inquiryQuickReplies: ['오늘 보냈습니다.'] })`)
      // The two changes must be merged field by field: off from the first, 25 from the second.
      await until(async () => (await orderOf(demo.application))?.minMarginRate === 25, 'the new margin')
      // Checked only after the margin has arrived, since before that the second's change could
      // still switch the store on.
      if ((await orderOf(demo.application))?.enabled) throw new Error('The margin has switched it on again')
      await second.quit()
      return 'off, 25 %'
    },
  },
  {
    name: 'second-computer-watched',
    async run(demo) {
      // The first must own the work before the second appears, otherwise the claim below would not
      // be one against an owner.
      await until(() => isOwner(demo.application), 'the first does the automatic work')
      const second = await secondComputer(demo)
      await ask(second, 'auth.restore()')
      const other = async () =>
        (await ask<{ ownerLabel: string }>(second, 'automation.status()')).ownerLabel !== ''
      await until(other, 'the second knows who works')
      // A claim that succeeds gives an empty text and a refused one its message, so success fails
      // the check below.
      const refusal = await ask(second, 'automation.claim()').then(() => '', messageOf)
      if (!refusal.includes('로그인된 스토어가 없어')) throw new Error(`It was not refused: ${refusal}`)
      // The refused claim must not have taken the work away from the first computer either.
      if (!(await isOwner(demo.application))) throw new Error('Orders are collected nowhere')
      await second.quit()
      return 'it watches'
    },
  },
  {
    name: 'one-owner',
    async run(demo) {
      const second = await secondComputer(demo)
      await until(() => isOwner(demo.application), 'the first does the automatic work')
      // A computer without a logged-in store is refused, as the step above shows, so the second
      // needs one before it can claim.
      await logInAtCenter(second, tossStore, hanaToss.email, hanaToss.password)
      // Logging in alone must not move the work while the first computer is still running.
      if (await isOwner(second)) throw new Error('Both do the automatic work')
      const start = performance.now()
      // The first quits before the claim, and the measured time includes that.
      await demo.application.quit()
      await ask(second, 'automation.claim()')
      if (!(await isOwner(second))) throw new Error('Nobody does the automatic work')
      const took = Math.round(performance.now() - start)
      await second.quit()
      // The first starts only after the second has quit, so the next step finds a single computer
      // again.
      await demo.restart()
      return `taken over in ${took} ms`
    },
  },
  {
    name: 'quit-clean',
    async run(demo) {
      // The list is taken before quitting, because afterwards no application is there to answer.
      const processes = await demo.application.ask('processes')
      const start = performance.now()
      const code = await demo.application.quit()
      if (code !== 0) throw new Error(`It ended with ${code}`)
      // Asked anew at each attempt, as the processes may end a little after the application has
      // given its exit code.
      const left = () => processes.filter(({ pid }) => isRunning(pid))
      await until(async () => left().length === 0, 'all processes that it started have ended')
      const took = Math.round(performance.now() - start)
      await demo.restart()
      return `${took} ms`
    },
  },
]
