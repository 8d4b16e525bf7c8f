import { pageScript } from '../../../main/base/page-script'
import trialText from '../../../in-page/trial?text'
import type { Demo, Step } from './step'

const trial = pageScript<typeof import('../../../in-page/trial')>(trialText)

const since = (start: number) => `${Math.round(performance.now() - start)} ms`

/** Logs a browser session in at the trial shop, as a person would, and returns the title that the shop then shows. */
async function logIn({ application, standIns }: Demo, partition: string, name: string, password: string) {
  const page = await application.ask('hidden.open', { partition, url: standIns.trial.loginUrl })
  const run = (script: string) => application.ask('hidden.run', { page, script })
  await run(trial.call('fillField', '[name=name]', name))
  await run(trial.call('fillField', '[name=password]', password))
  const home = 'GET /'
  const arrived = standIns.trial.shop.arrived(home, standIns.trial.shop.calls(home).length + 1)
  await run(`void setTimeout(() => document.querySelector('button').click())`)
  await arrived
  await application.ask('hidden.close', { page })
  return whoIs({ application, standIns }, partition)
}

async function whoIs({ application, standIns }: Pick<Demo, 'application' | 'standIns'>, partition: string) {
  const page = await application.ask('hidden.open', { partition, url: standIns.trial.homeUrl })
  const name = await application.ask('hidden.run', { page, script: 'document.title' })
  await application.ask('hidden.close', { page })
  return String(name)
}

function expect(found: unknown, wanted: unknown) {
  if (found !== wanted) throw new Error(`${JSON.stringify(found)}, not ${JSON.stringify(wanted)}`)
}

export const platformSteps: readonly Step[] = [
  {
    name: 'browser-started',
    async run({ application }) {
      const start = performance.now()
      await application.waitFor('page-shown')
      return since(start)
    },
  },
  {
    name: 'page-shown',
    async run({ application, picture }) {
      expect(await application.page('document.title'), '코벨라')
      await picture('page')
      return application.page<number>('document.body.innerText.trim().length')
    },
  },
  {
    name: 'bridge-answered',
    async run({ application }) {
      const start = performance.now()
      const answer = await application.page<{ ok: boolean }>(`kovela.app.copyText('코벨라')`)
      expect(answer.ok, true)
      return since(start)
    },
  },
  {
    name: 'sessions-apart',
    async run(demo) {
      expect(await logIn(demo, 'persist:trial-mina', 'mina', 'apple'), 'mina의 가게')
      expect(await logIn(demo, 'persist:trial-jun', 'jun', 'pear'), 'jun의 가게')
      expect(await whoIs(demo, 'persist:trial-mina'), 'mina의 가게')
      return 2
    },
  },
  {
    name: 'session-survives-restart',
    async run(demo) {
      const start = performance.now()
      await demo.restart()
      expect(await whoIs(demo, 'persist:trial-mina'), 'mina의 가게')
      return since(start)
    },
  },
]
