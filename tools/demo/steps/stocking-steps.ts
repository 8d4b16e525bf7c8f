/*
 * Lets the application fill a store with products and then exchange some of them, and compares the
 * outcome with the product count that the center holds. Both steps switch a setting on, run the
 * named work directly and switch the setting off with an empty map. The count is taken before the
 * setting changes, because the work itself alters it.
 */
import type { AppSettings } from '../../../shared/account/settings-record'
import type { RotationState } from '../../../shared/products/keeping/rotation-record'
import { stores } from '../../../stand-ins/seed'
import { ask } from '../ask'
import type { Demo, Step } from './step'

/** Its account was logged in by an earlier step, and its addresses were chosen. */
const [{ storeId, naverAccountId }] = stores
const ADDED = 5
const EXCHANGED = 3

const change = ({ application }: Demo, settings: Partial<AppSettings>) =>
  ask(application, `app.setSettings(${JSON.stringify(settings)})`)

/** How many products the center counts. */
function productsOf({ standIns }: Demo): number {
  // A status that is absent from the counts is taken as 0. Products in further statuses stay out
  // of the sum.
  const { SALE = 0, OUTOFSTOCK = 0, WAIT = 0 } = standIns.smartstore.products.counts(naverAccountId)
  return SALE + OUTOFSTOCK + WAIT
}

export const stockingSteps: readonly Step[] = [
  {
    name: 'auto-filled',
    async run(demo) {
      // The setting takes a target total, not an increase: a store with 7 products gets a target
      // of 12.
      const count = productsOf(demo) + ADDED
      await change(demo, { autoFillStores: { [storeId]: { enabled: true, mode: 'count', count } } })
      await demo.application.ask('work.run', { name: 'auto-fill naver' })
      await change(demo, { autoFillStores: {} })
      if (productsOf(demo) !== count) throw new Error(`${productsOf(demo)} products instead of ${count}`)
      return ADDED
    },
  },
  {
    name: 'rotated',
    async run(demo) {
      const { application } = demo
      const count = productsOf(demo)
      await change(demo, {
        autoRotateStores: { [storeId]: { enabled: true, intervalDays: 1, count: EXCHANGED } },
      })
      await application.ask('work.run', { name: 'rotation', atNight: true })
      // The next one is due tomorrow.
      await application.ask('work.run', { name: 'rotation', atNight: true })
      const { lastResult } = await ask<RotationState>(
        application,
        `productRotate.get(${JSON.stringify(storeId)})`,
      )
      await change(demo, { autoRotateStores: {} })
      // Three registered products and an unchanged total mean that as many left the count as
      // joined it: 20 + 3 - 3 = 20.
      if (lastResult?.registered !== EXCHANGED || productsOf(demo) !== count) {
        throw new Error(`${productsOf(demo)} products after ${count}: ${JSON.stringify(lastResult)}`)
      }
      return lastResult.deleted
    },
  },
]
