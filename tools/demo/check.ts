import { randomBytes } from 'node:crypto'
import { closeSync, mkdirSync, openSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { Application } from '../application'
import { accountSteps } from './steps/account-steps'
import { actionSteps } from './steps/action-steps'
import { assistantSteps } from './steps/assistant-steps'
import { automationSteps, automationsOff } from './steps/automation-steps'
import { bulkSteps } from './steps/bulk-steps'
import { computerSteps } from './steps/computer-steps'
import { followSteps } from './steps/follow-steps'
import { inquirySteps } from './steps/inquiry-steps'
import { platformSteps } from './steps/platform-steps'
import { noticeSteps } from './steps/notice-steps'
import { orderSteps } from './steps/order-steps'
import { pageSteps } from './steps/page-steps'
import { productPageSteps } from './steps/product-page-steps'
import { productSteps } from './steps/product-steps'
import type { Demo, Step } from './steps/step'
import type { StandIns } from './stand-ins'
import { registrationSteps } from './steps/registration-steps'
import { sellerSteps } from './steps/seller-steps'
import { smartstoreSteps } from './steps/markets/smartstore-steps'
import { st11ProductSteps } from './steps/markets/st11-product-steps'
import { st11ShopSteps } from './steps/markets/st11-shop-steps'
import { st11Steps } from './steps/markets/st11-steps'
import { stockingSteps } from './steps/stocking-steps'
import { storeSteps } from './steps/store-steps'
import { supplierSteps } from './steps/supplier-steps'
import { tossProductSteps } from './steps/markets/toss-product-steps'
import { tossRegistrationSteps } from './steps/markets/toss-registration-steps'
import { tossShopSteps } from './steps/markets/toss-shop-steps'
import { tossSteps } from './steps/markets/toss-steps'
import { updateSteps } from './steps/update-steps'

/**
 * The order is part of the test, as steps build on what earlier ones left behind: the product
 * steps, for one, need a store that was logged in before them.
 */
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

/** Some work is done at night only, and the demo must take the same way at any hour. */
function whereItIsNoon(): string {
  // At 03:20 UTC this is 9 and gives `Etc/GMT-9`, nine hours ahead of UTC, so the clock there
  // shows 12:20. At 20:00 UTC it is -8 and gives `Etc/GMT+8`, again noon. The value runs from 12
  // down to -11, and for each of these there is a zone.
  const hoursAhead = 12 - new Date().getUTCHours()
  // The names of these time zones have the opposite sign.
  return `Etc/GMT${hoursAhead > 0 ? '-' : '+'}${Math.abs(hoursAhead)}`
}

/** Runs the demo's steps without a person and prints a line for each. Returns whether all passed. */
export async function check(standIns: StandIns, folder: string): Promise<boolean> {
  const pictures = join(folder, 'pictures')
  mkdirSync(pictures, { recursive: true })
  const log = join(folder, 'application.log')
  // Opened once for appending and handed to each launch, so the output of restarts and of further
  // computers gathers in one file.
  const output = openSync(log, 'a')
  // Made once per run, so that an application started again gets the same key as the one before
  // it.
  const storeKey = randomBytes(32)
  const launched: Application[] = []
  // The name picks the data folder: the same name continues on the same data, a new one starts a
  // further computer. Options come last and replace whole values, so `arguments: []` removes
  // `--as-installed`, and an `environment` given here would also drop the time zone.
  const launch: Demo['launch'] = (name, options) => {
    const application = new Application({
      dataFolder: join(folder, 'data', name),
      standIns: standIns.server.address,
      storeKey,
      arguments: ['--as-installed'],
      output,
      environment: { TZ: whereItIsNoon() },
      ...options,
    })
    launched.push(application)
    return application
  }

  // Has to come before the first launch, whose data folder lies inside. Without `recursive` it
  // throws if the folder is already there, so each run needs a fresh `folder`.
  mkdirSync(join(folder, 'data'))
  const demo: Demo = {
    standIns,
    application: launch('first'),
    launch,
    // Puts a new object into `demo.application`. A step that took `application` out of `demo`
    // before a restart still holds the one that has ended, and must read it from `demo` again.
    async restart() {
      const code = await demo.application.quit()
      if (code !== 0) throw new Error(`The application ended with ${code}.`)
      demo.application = launch('first')
      await demo.application.waitFor('page-shown')
    },
    // The default is looked up at each call, so after a restart the picture is of the new
    // application.
    picture: (name, application = demo.application) => application.picture(join(pictures, `${name}.png`)),
  }

  try {
    for (const step of steps) {
      // One after another: each step needs the state that the one before left.
      if (await passes(step, demo)) continue
      console.log(`The end of the application's log:\n${readFileSync(log, 'utf8').slice(-4000)}`)
      return false
    }
    console.log(`Pictures: ${pictures}`)
    return true
  } finally {
    // Includes applications that a step or a restart has already quit, so `quit` must bear being
    // called again. The log is closed after them because they write to it, and the caller removes
    // their data folders once this function returns.
    await Promise.all(launched.map((application) => application.quit()))
    closeSync(output)
  }
}

async function passes(step: Step, demo: Demo): Promise<boolean> {
  try {
    // The step is awaited while the line is being built, so nothing is printed as ok before it has
    // finished.
    console.log(`ok ${step.name} ${await step.run(demo)}`)
    return true
  } catch (error) {
    console.log(`failed ${step.name} ${error instanceof Error ? error.message : String(error)}`)
    return false
  }
}
