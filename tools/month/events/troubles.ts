import { HOUR, MINUTE } from '../../../shared/base/time'
import type { MarketArea } from '../../../shared/market/marketplace'
import type { Failure, Site } from '../../../stand-ins/server'
import { fillDisk } from '../full-disk'
import { judgePrivacy } from '../judges/privacy'
import { loginsOf } from './logins'
import type { Life, Plan } from './plan'

/** Something that goes wrong. `begin` returns what ends it. */
interface Trouble {
  name: string
  /** Where it holds up work, if not everywhere. */
  market?: MarketArea | undefined
  /** In minutes. */
  lasts: readonly [least: number, most: number]
  begin: () => (() => unknown) | Promise<() => unknown>
}

const failures: readonly (readonly [name: string, failure: Failure])[] = [
  ['fails', { status: 500 }],
  ['is asked too much', { status: 429 }],
  ['blocks us', { status: 403, body: 'error code: 1015' }],
  ['is slow', { delayMs: 6000 }],
  ['is silent', { ending: 'silence' }],
  ['loses its answers', { ending: 'dropped', carriedOut: true, times: 20 }],
]

/** What goes wrong on one day. */
export function planTroubles(plan: Plan, life: Life) {
  const { dice } = life.world
  const count = dice.pick([0, 0, 0, 1, 1, 2, 3])
  for (let number = 0; number < count; number++) {
    plan(dice.whole(1, 15) * HOUR + dice.whole(0, 59) * MINUTE, () =>
      happen(life, dice.pick(troublesOf(life))),
    )
  }
  if (dice.roll() < 0.4) plan(dice.whole(2, 14) * HOUR, () => life.seller.computer.failAtNextChange())
  planNight(plan, life)
}

async function happen({ world, wellness }: Life, { name, market, lasts, begin }: Trouble) {
  const over = wellness.trouble(name, { market })
  const end = await begin()
  world.time.after(world.dice.whole(...lasts) * MINUTE, async () => {
    await end()
    over()
  })
}

function troublesOf({ world, seller, duty, name }: Life): Trouble[] {
  const { dice, time, ownerclan, backend, smartstore, toss, st11, warehouse } = world
  const { computer } = seller
  const services: [name: string, site: Site<any>, market?: MarketArea][] = [
    ['the supplier', ownerclan.api],
    ['the backend', backend.site],
    ['SmartStore', smartstore.center, 'smartstore'],
    ['Toss', toss.api, 'toss'],
    ['11번가', st11.office, 'st11'],
  ]
  const [service, site, market] = dice.pick(services)
  const [fault, failure] = dice.pick(failures)
  const failing: Trouble = {
    name: `${service} ${fault}`,
    market,
    lasts: [2, 90],
    begin: () => site.fail('* /*', failure),
  }
  const login = dice.pick(loginsOf(world))
  return [
    failing,
    failing,
    failing,
    {
      name: 'the backend is away for an afternoon',
      lasts: [180, 300],
      begin: () => backend.site.fail('* /*', { status: 503 }),
    },
    {
      name: 'no money at the supplier',
      lasts: [30, 300],
      begin() {
        const pay = (balance: number) => warehouse.accounts.forEach((one) => void (one.balance = balance))
        pay(0)
        return () => pay(50_000_000)
      },
    },
    {
      name: 'no network',
      lasts: [1, 120],
      begin() {
        computer.online = false
        return () => void (computer.online = true)
      },
    },
    {
      name: 'the session at the backend ends',
      lasts: [5, 5],
      begin() {
        backend.trigger('end-sessions')
        return async () => {
          await seller.untilAtWork()
          await seller.signInAgain()
        }
      },
    },
    {
      name: 'another computer does the automatic work',
      lasts: [20, 240],
      begin() {
        backend.trigger('other-computer')
        const { account } = backend
        const { lease } = account
        // This computer may take the work back, when it starts for instance.
        const isThere = () => lease !== undefined && account.lease === lease
        const renew = () => {
          if (!isThere() || lease === undefined) return
          lease.heartbeatAt = time.now()
          time.after(MINUTE, renew)
        }
        renew()
        const allow = duty.forbid('another computer does the work', { holds: isThere })
        return () => {
          allow()
          if (isThere()) backend.trigger('no-computer')
        }
      },
    },
    {
      name: `the login of ${login.name} is lost`,
      market: login.market,
      // While little happens, the application notices it an hour later, and the seller logs in where it asks for that.
      lasts: [70, 180],
      begin() {
        login.end()
        // Somebody else may be using the computer, or another one does the work, so that nobody asks for the login yet.
        const logIn = async (): Promise<void> => {
          await seller.untilAtWork()
          await seller.logInWhereAsked()
          if (login.isIn()) return
          await new Promise<void>((resolve) => void time.after(HOUR, resolve))
          await logIn()
        }
        return logIn
      },
    },
    {
      name: 'the clock is an hour late',
      lasts: [60, 240],
      begin() {
        computer.wrongMs = -HOUR
        return () => void (computer.wrongMs = 0)
      },
    },
    {
      name: 'another seller uses the computer',
      lasts: [20, 180],
      async begin() {
        if (!seller.isAtWork) return () => {}
        const { isIn, giveBack } = await seller.lend()
        const allow = duty.forbid('somebody else is signed in', {
          holds: () => seller.hasLent && !world.hasSecondComputer,
        })
        const judge = async () => {
          if (!isIn || !seller.hasLent || computer.state !== 'on') return
          for await (const finding of judgePrivacy(world, seller)) name(finding)
        }
        await judge()
        return async () => {
          // What was under way for the first seller has ended meanwhile.
          await judge()
          allow()
          await giveBack()
        }
      },
    },
    {
      name: 'automatic ordering is off in a store',
      lasts: [30, 300],
      async begin() {
        const { storeId, orders, accountId } = dice.pick(world.shops)
        if (!seller.isAtWork) return () => {}
        await seller.switchAutoOrder(storeId, false)
        const allow = duty.forbid('that is off in the store', { storeId })
        return async () => {
          allow()
          await seller.switchAutoOrder(storeId, true)
          // What was ordered before is the seller's own work.
          for (const { purchase, placedAt } of orders.of(accountId)) {
            if (placedAt === undefined) world.byHand.add(purchase.orderNo)
          }
        }
      },
    },
    {
      name: 'the disk is full',
      lasts: [5, 60],
      begin: () => fillDisk(),
    },
  ]
}

/** The shop closes at eleven at night and opens at eight. */
function planNight(plan: Plan, { world, seller, wellness }: Life) {
  const night = world.dice.pick(['asleep', 'asleep', 'off', 'on', 'on'] as const)
  if (night === 'on') return
  plan(16 * HOUR, async () => {
    const over = wellness.trouble(`the computer is ${night} at night`)
    if (night === 'asleep') seller.computer.sleep()
    else await seller.computer.quit()
    world.time.after(9 * HOUR, async () => {
      if (night === 'asleep') seller.computer.wake()
      else await seller.open()
      over()
    })
  })
}
