import { DAY, HOUR, MINUTE } from '../../../shared/base/time'
import { marketplacesByArea } from '../../../shared/market/marketplace'
import { listingsOf } from '../listings'
import { Seller } from '../seller'
import type { Shop, World } from '../world'
import { loginsOf } from './logins'
import type { Life, Plan } from './plan'
import { changePrice, sellOut } from './supplier'

/** How often a seller may be called because of one login that waits until Monday. */
const MOST_CALLS = 9

/** What the seller does, or forgets, for the own shops. */
export const rareShops: Record<string, (plan: Plan, life: Life) => void> = {
  /** The login to a marketplace is lost on Friday evening, and nobody logs in before Monday. The supplier doesn't wait. */
  lostWeekend(plan, { world, seller, wellness, news, day, name }) {
    if (day % 7 !== 5) return
    const { dice, time, shops } = world
    const market = dice.pick(['smartstore', 'toss', 'st11'] as const)
    const own = shops.filter((shop) => shop.market === market)
    plan(11 * HOUR, () => {
      const began = time.now()
      const title = marketplacesByArea[market].name
      const over = wellness.trouble(`nobody logs in to ${title} until Monday`, { mostMs: 4 * DAY, market })
      seller.neglects = market
      for (const login of loginsOf(world)) if (login.market === market) login.end()
      for (let count = 0; count < 12; count++) {
        time.after(dice.whole(HOUR, 60 * HOUR), () => changeSold(world, dice.pick(own)))
      }
      time.after(63 * HOUR, async () => {
        await seller.untilAtWork()
        const isOwn = (storeId?: string) => own.some((shop) => shop.storeId === storeId)
        const calls = news.told.filter(
          ({ at, storeId, isImportant }) => isImportant && at > began && isOwn(storeId),
        )
        if (calls.length > MOST_CALLS) {
          const text = `${calls.length} calls over a weekend without a login to ${title}: ${calls.map((call) => call.text).join(' | ')}`
          name({ judge: 'calls', text, patienceMs: 0, words: ['phone:', 'notice:'] })
        }
        seller.neglects = undefined
        await seller.logInWhereAsked()
        over()
      })
    })
  },

  /** Another computer of the seller is on for an afternoon. Both register products, and either may do the automatic work. */
  secondComputer(plan, { world, seller, wellness, arrived }) {
    const { dice, time, shops, backend, history } = world
    plan(dice.whole(2, 5) * HOUR, async () => {
      const other = new Seller(world, wellness, arrived)
      history.add('seller: opens a second computer')
      world.hasSecondComputer = true
      await other.open()
      await other.logInEverywhere()
      const desks = [seller, other]
      for (let count = 0; count < 6; count++) {
        time.after(dice.whole(0, 5 * HOUR), () => {
          const { storeId } = dice.pick(shops)
          const codes = Array.from({ length: 6 }, () => dice.pick(backend.pool.products).productId)
          for (const desk of desks) {
            time.after(dice.whole(0, 10) * MINUTE, async () => {
              if (!desk.isAtWork) return
              if (dice.roll() < 0.5) await desk.does('actions:registerByOwnerclanCodes', storeId, codes)
              else await desk.registerProducts(storeId, 5)
            })
          }
        })
      }
      // The one that is left takes over the automatic work.
      if (dice.roll() < 0.5) {
        time.after(2 * HOUR, async () => {
          if (seller.computer.state !== 'on') return
          await seller.computer.quit()
          time.after(10 * MINUTE, () => void seller.open())
        })
      }
      time.after(6 * HOUR, async () => {
        await other.computer.quit()
        other.computer.throwAway()
        world.hasSecondComputer = false
        history.add('seller: closes the second computer')
      })
    })
  },

  /** Somebody empties a field of a store's settings. The seller fills it in soon, and nothing may be left undone then. */
  noPhone(plan, { world, seller }) {
    const { dice, time, shops, backend, history } = world
    plan(dice.whole(2, 8) * HOUR, () => {
      const { storeId, title } = dice.pick(shops)
      const store = backend.account.stores.find((one) => one.storeId === storeId)
      if (store === undefined) return
      const field = dice.pick(['serviceCenterPhone', 'phoneNumber'] as const)
      const number = store[field]
      store[field] = ''
      history.add(`${title} has no ${field}`)
      time.after(dice.whole(30, 150) * MINUTE, async () => {
        await seller.untilAtWork()
        await seller.does('stores:saveSettings', storeId, { [field]: number })
      })
    })
  },
}

/** The supplier changes something that this shop sells. */
function changeSold(world: World, shop: Shop) {
  const { dice } = world
  const items = listingsOf(world, shop).flatMap(({ item, state }) =>
    item && state === 'on sale' ? [item] : [],
  )
  if (items.length === 0) return
  const item = dice.pick(items)
  if (dice.roll() < 0.5) sellOut(world, item, 5 * DAY)
  else changePrice(world, item, dice.pick([1.3, 2, 3]))
}
