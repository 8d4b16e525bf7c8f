/*
 * Checks what concerns the computer rather than a single shop: the store list, settings that
 * travel between two computers, which of them does the automatic work, and whether quitting leaves
 * processes behind. The second computer is a further application with the same account and its own
 * data folder, and the step that starts it also quits it. Steps that quit the first application
 * start it again, because the steps after them need it running.
 */
import { seller, stores } from '../../stand-ins/seed'
import type { Application } from '../application'
import { until } from '../until'
import { ask } from './ask'
import type { Demo, Step } from './steps'

/** A second computer of the same seller. Without `--as-installed` it does not take the automatic work from the first. */
async function secondComputer(demo: Demo): Promise<Application> {
  // The name is the same each time, so a later step finds the data that an earlier one left on
  // this computer. It has to be quit before the next call, or two applications would share one
  // folder.
  const second = demo.launch('second', { arguments: [] })
  await ask(second, `auth.signIn(${JSON.stringify(seller.email)}, ${JSON.stringify(seller.password)}, true)`)
  return second
}

const isOwner = async (application: Application) =>
  (await ask<{ isOwner: boolean }>(application, 'automation.status()')).isOwner

const repliesOf = async (application: Application) =>
  (await ask<{ inquiryQuickReplies: string[] }>(application, 'app.getSettings()')).inquiryQuickReplies

/**
 * Signal 0 reaches nobody; it merely asks whether the process can be signalled. For a process that
 * has ended `kill` throws, which is read as not running.
 */
const isRunning = (pid: number) => {
  try {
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
      await ask(second, `app.setSettings({ autoCancelDefault: false })`)
      // The first computer can get this change from the backend only, so the step waits for its
      // arrival there before it has the first one save again. While the backend has no settings
      // yet, the comparison with `false` fails and the waiting goes on.
      await until(
        async () => demo.standIns.backend.account.appSettings.settings?.autoCancelDefault === false,
        'the second change at the backend',
      )
      // Saving a setting also brings the changes of other computers.
      await ask(application, `app.setSettings({ inquiryQuickReplies: ['고맙습니다.'] })`)
      await until(
        async () =>
          !(await ask<{ autoCancelDefault: boolean }>(application, 'app.getSettings()')).autoCancelDefault,
        'the second change on the first',
      )
      await second.quit()
      return '2 computers'
    },
  },
  {
    name: 'one-owner',
    async run(demo) {
      const second = await secondComputer(demo)
      // Waits for the first to become owner before looking at the second; otherwise a moment in
      // which neither is owner would pass as correct.
      await until(() => isOwner(demo.application), 'the first does the automatic work')
      if (await isOwner(second)) throw new Error('Both do the automatic work')
      const start = performance.now()
      await demo.application.quit()
      // The first has quit by now, and the second claims the work explicitly. The time measured
      // covers both the quitting and the claim.
      await ask(second, 'automation.claim()')
      if (!(await isOwner(second))) throw new Error('Nobody does the automatic work')
      const took = Math.round(performance.now() - start)
      await second.quit()
      await demo.restart()
      return `taken over in ${took} ms`
    },
  },
  {
    name: 'quit-clean',
    async run(demo) {
      // Must be asked before quitting, since afterwards there is no application left to answer.
      const processes = await demo.application.ask('processes')
      const start = performance.now()
      const code = await demo.application.quit()
      if (code !== 0) throw new Error(`It ended with ${code}`)
      // Looks at the processes anew at each call, so the waiting below sees the list shrink.
      const left = () => processes.filter(({ pid }) => isRunning(pid))
      await until(async () => left().length === 0, 'all processes that it started have ended')
      const took = Math.round(performance.now() - start)
      await demo.restart()
      return `${took} ms`
    },
  },
]
