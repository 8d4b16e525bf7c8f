import { seller, stores } from '../../stand-ins/seed'
import type { Application } from '../application'
import { ask, until } from './ask'
import type { Road, Step } from './road'

/** A second computer of the same seller. It follows the rules of a development run, so it takes no work from the first. */
async function secondComputer(road: Road): Promise<Application> {
  const second = road.launch('second', { arguments: [] })
  await ask(second, `auth.signIn(${JSON.stringify(seller.email)}, ${JSON.stringify(seller.password)}, true)`)
  return second
}

const isOwner = async (application: Application) =>
  (await ask<{ isOwner: boolean }>(application, 'automation.status()')).isOwner

const repliesOf = async (application: Application) =>
  (await ask<{ inquiryQuickReplies: string[] }>(application, 'app.getSettings()')).inquiryQuickReplies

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
    async walk({ application }) {
      const listed = await ask<{ title: string }[]>(application, 'stores.list()')
      const missing = stores.find(({ title }) => !listed.some((row) => row.title === title))
      if (missing) throw new Error(`${missing.title} is not in the list`)
      return listed.length
    },
  },
  {
    name: 'settings-synced',
    async walk(road) {
      const { application } = road
      await ask(application, `app.setSettings({ inquiryQuickReplies: ['감사합니다.'] })`)
      const second = await secondComputer(road)
      await until(
        async () => (await repliesOf(second))[0] === '감사합니다.',
        'the first change on the second',
      )
      await ask(second, `app.setSettings({ autoCancelDefault: false })`)
      await until(
        async () => road.shop.backend.account.appSettings.settings?.autoCancelDefault === false,
        'the second change at the backend',
      )
      // Whoever hands in a change of their own learns those of the others with it.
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
    async walk(road) {
      const second = await secondComputer(road)
      await until(() => isOwner(road.application), 'the first does the automatic work')
      if (await isOwner(second)) throw new Error('Both do the automatic work')
      const start = performance.now()
      await road.application.quit()
      await ask(second, 'automation.claim()')
      if (!(await isOwner(second))) throw new Error('Nobody does the automatic work')
      const took = Math.round(performance.now() - start)
      await second.quit()
      await road.restart()
      return `taken over in ${took} ms`
    },
  },
  {
    name: 'quit-clean',
    async walk(road) {
      const processes = await road.application.ask('processes')
      const start = performance.now()
      const code = await road.application.quit()
      if (code !== 0) throw new Error(`It ended with ${code}`)
      const left = () => processes.filter(({ pid }) => isRunning(pid))
      await until(async () => left().length === 0, 'all that it started has ended')
      const took = Math.round(performance.now() - start)
      await road.restart()
      return `${took} ms`
    },
  },
]
