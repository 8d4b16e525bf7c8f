import { randomBytes } from 'node:crypto'
import { closeSync, mkdirSync, openSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { Application } from '../application'
import { accountSteps } from './account-steps'
import { computerSteps } from './computer-steps'
import { houseSteps } from './house-steps'
import { orderSteps } from './order-steps'
import { pageSteps } from './page-steps'
import type { Road, Step } from './road'
import type { Shop } from './shop'
import { smartstoreSteps } from './smartstore-steps'
import { storeSteps } from './store-steps'

const steps: readonly Step[] = [
  ...houseSteps,
  ...pageSteps,
  ...accountSteps,
  ...smartstoreSteps,
  ...storeSteps,
  ...orderSteps,
  ...computerSteps,
]

/** Walks the road without a person, one line a step. Answers whether every step held. */
export async function check(shop: Shop, folder: string): Promise<boolean> {
  const pictures = join(folder, 'pictures')
  mkdirSync(pictures, { recursive: true })
  const log = join(folder, 'application.log')
  const output = openSync(log, 'a')
  const storeKey = randomBytes(32)
  const launched: Application[] = []
  const launch: Road['launch'] = (name, options) => {
    const application = new Application({
      dataFolder: join(folder, 'data', name),
      standIns: shop.ground.address,
      storeKey,
      arguments: ['--as-installed'],
      output,
      ...options,
    })
    launched.push(application)
    return application
  }

  mkdirSync(join(folder, 'data'))
  const road: Road = {
    shop,
    application: launch('first'),
    launch,
    async restart() {
      const code = await road.application.quit()
      if (code !== 0) throw new Error(`The application ended with ${code}.`)
      road.application = launch('first')
      await road.application.told('page-shown')
    },
    picture: (name, application = road.application) => application.picture(join(pictures, `${name}.png`)),
  }

  try {
    for (const step of steps) {
      // One after another: each builds on what the one before left.
      // oxlint-disable-next-line no-await-in-loop
      if (await held(step, road)) continue
      console.log(`The application wrote at last:\n${readFileSync(log, 'utf8').slice(-4000)}`)
      return false
    }
    console.log(`Pictures: ${pictures}`)
    return true
  } finally {
    await Promise.all(launched.map((application) => application.quit()))
    closeSync(output)
  }
}

async function held(step: Step, road: Road): Promise<boolean> {
  try {
    console.log(`ok ${step.name} ${await step.walk(road)}`)
    return true
  } catch (error) {
    console.log(`failed ${step.name} ${error instanceof Error ? error.message : String(error)}`)
    return false
  }
}
