import { DAY, HOUR, MINUTE } from '../../../shared/base/time'
import { marketAreas, marketplacesByArea } from '../../../shared/market/marketplace'
import { offersOf } from '../listings'
import type { Shop, World } from '../world'
import { loginsOf } from './logins'
import type { RareEvents } from './plan'
import { changePrice, sellOut } from './supplier'

/** How often a seller may be called because of one login that waits until Monday. */
const MOST_CALLS = 9

/** What the seller does, or forgets, for the own shops. */
export const rareShops: RareEvents = {
  /** The login to a marketplace is lost on Friday evening, and nobody logs in before Monday. The supplier doesn't wait. */
  lostWeekend(plan, { world, seller, wellness, news, day, name }) {
    const { dice, time, shops } = world
    const market = dice.pick(marketAreas)
    const own = shops.filter((shop) => shop.market === market)
    // The first day was a Monday.
    const daysLeft = (12 - (day % 7)) % 7
    plan(daysLeft * DAY + 11 * HOUR, () => {
      if (seller.neglects !== undefined) return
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
        for (const { storeId, title: store } of own) {
          const calls = news.told.filter(
            (told) =>
              told.isImportant && told.at > began && told.storeId === storeId && told.text.includes('로그인'),
          )
          if (calls.length <= MOST_CALLS) continue
          const text = `${calls.length} calls over a weekend to log in to ${store}`
          name({ judge: 'calls', text, patienceMs: 0, words: ['[로그인]'] })
        }
        seller.neglects = undefined
        await seller.logInWhereAsked()
        over()
      })
    })
  },

  /**
   * Another computer of the seller is on for an afternoon, and knows only what was when it was on last. Both register
   * products, and either may do the automatic work.
   */
  secondComputer(plan, { world, seller, second }) {
    const { dice, time, shops, backend, history } = world
    plan(dice.whole(2, 5) * HOUR, async () => {
      history.add('seller: opens a second computer')
      world.hasSecondComputer = true
      await second.open()
      for (let hour = 0; hour < 6; hour++) {
        time.after(hour * HOUR, async () => {
          if (!second.isAtWork) return
          await second.logInEverywhere()
          await second.logInWhereAsked()
        })
      }
      const desks = [seller, second]
      for (let count = 0; count < 6; count++) {
        time.after(dice.whole(0, 5 * HOUR), () => {
          const { storeId } = dice.pick(shops)
          const codes = Array.from({ length: 6 }, () => dice.pick(backend.pool.products).productId)
          for (const desk of desks) {
            // Mostly before the marketplace shows what the other one has sent.
            time.after(dice.pick([0, 0, 1, 10]) * MINUTE, async () => {
              if (!desk.isAtWork) return
              if (dice.roll() < 0.8) await desk.does('actions:registerByOwnerclanCodes', storeId, codes)
              else await desk.registerProducts(storeId, 5)
            })
          }
        })
      }
      // The one that is left takes over the automatic work, also what was under way.
      time.after(2 * HOUR, async () => {
        if (seller.computer.state !== 'on') return
        if (dice.roll() < 0.5) {
          seller.computer.failAtNextChange()
          return
        }
        await seller.computer.quit()
        time.after(10 * MINUTE, () => void seller.open())
      })
      time.after(6 * HOUR, async () => {
        await second.computer.quit()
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
      if (!store?.serviceCenterPhone || !store.phoneNumber) return
      const field = dice.pick(['serviceCenterPhone', 'phoneNumber'] as const)
      const number = store[field]
      store[field] = ''
      history.add(`${title} has no ${field}`)
      const fillIn = async () => {
        await seller.untilAtWork()
        const answer = await seller.tries('stores:saveSettings', storeId, { [field]: number })
        if (answer instanceof Error) time.after(10 * MINUTE, fillIn)
      }
      time.after(dice.whole(30, 150) * MINUTE, fillIn)
    })
  },
}

/** The supplier changes something that this shop sells. */
function changeSold(world: World, shop: Shop) {
  const { dice } = world
  const offers = offersOf(world, shop)
  if (offers.length === 0) return
  const { item } = dice.pick(offers)
  if (dice.roll() < 0.5) sellOut(world, item, 5 * DAY)
  else changePrice(world, item, dice.pick([1.3, 2, 3]))
}
