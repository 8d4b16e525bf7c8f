import { randomBytes } from 'node:crypto'
import { closeSync, mkdirSync, openSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { Application } from '../application'
import { accountSteps } from './account-steps'
import { actionSteps } from './action-steps'
import { assistantSteps } from './assistant-steps'
import { automationSteps, automationsOff } from './automation-steps'
import { bulkSteps } from './bulk-steps'
import { computerSteps } from './computer-steps'
import { followSteps } from './follow-steps'
import { inquirySteps } from './inquiry-steps'
import { platformSteps } from './platform-steps'
import { noticeSteps } from './notice-steps'
import { orderSteps } from './order-steps'
import { pageSteps } from './page-steps'
import { productPageSteps } from './product-page-steps'
import { productSteps } from './product-steps'
import type { Demo, Step } from './steps'
import type { StandIns } from './stand-ins'
import { registrationSteps } from './registration-steps'
import { sellerSteps } from './seller-steps'
import { smartstoreSteps } from './smartstore-steps'
import { st11ProductSteps } from './st11-product-steps'
import { st11ShopSteps } from './st11-shop-steps'
import { st11Steps } from './st11-steps'
import { stockingSteps } from './stocking-steps'
import { storeSteps } from './store-steps'
import { supplierSteps } from './supplier-steps'
import { tossProductSteps } from './toss-product-steps'
import { tossRegistrationSteps } from './toss-registration-steps'
import { tossShopSteps } from './toss-shop-steps'
import { tossSteps } from './toss-steps'
import { updateSteps } from './update-steps'

const steps: readonly Step[] = [
  ...platformSteps,
  ...pageSteps,
  ...accountSteps,
  ...smartstoreSteps,
  ...storeSteps,
  automationsOff,
  ...orderSteps,
  ...actionSteps,
  ...bulkSteps,
  ...noticeSteps,
  ...supplierSteps,
  ...automationSteps,
  ...followSteps,
  ...inquirySteps,
  ...productSteps,
  ...registrationSteps,
  ...stockingSteps,
  ...productPageSteps,
  ...st11Steps,
  ...st11ShopSteps,
  ...st11ProductSteps,
  ...tossSteps,
  ...tossShopSteps,
  ...tossProductSteps,
  ...tossRegistrationSteps,
  ...computerSteps,
  ...sellerSteps,
  ...assistantSteps,
  ...updateSteps,
]

/** Runs the demo's steps without a person and prints a line for each. Returns whether all passed. */
export async function check(standIns: StandIns, folder: string): Promise<boolean> {
  const pictures = join(folder, 'pictures')
  mkdirSync(pictures, { recursive: true })
  const log = join(folder, 'application.log')
  const output = openSync(log, 'a')
  const storeKey = randomBytes(32)
  const launched: Application[] = []
  const launch: Demo['launch'] = (name, options) => {
    const application = new Application({
      dataFolder: join(folder, 'data', name),
      standIns: standIns.server.address,
      storeKey,
      arguments: ['--as-installed'],
      output,
      ...options,
    })
    launched.push(application)
    return application
  }

  mkdirSync(join(folder, 'data'))
  const demo: Demo = {
    standIns,
    application: launch('first'),
    launch,
    async restart() {
      const code = await demo.application.quit()
      if (code !== 0) throw new Error(`The application ended with ${code}.`)
      demo.application = launch('first')
      await demo.application.waitFor('page-shown')
    },
    picture: (name, application = demo.application) => application.picture(join(pictures, `${name}.png`)),
  }

  try {
    for (const step of steps) {
      // One after another: each step needs the state that the one before left.
      // oxlint-disable-next-line no-await-in-loop
      if (await passes(step, demo)) continue
      console.log(`The end of the application's log:\n${readFileSync(log, 'utf8').slice(-4000)}`)
      return false
    }
    console.log(`Pictures: ${pictures}`)
    return true
  } finally {
    await Promise.all(launched.map((application) => application.quit()))
    closeSync(output)
  }
}

async function passes(step: Step, demo: Demo): Promise<boolean> {
  try {
    console.log(`ok ${step.name} ${await step.run(demo)}`)
    return true
  } catch (error) {
    console.log(`failed ${step.name} ${error instanceof Error ? error.message : String(error)}`)
    return false
  }
}
