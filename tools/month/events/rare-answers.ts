import { HOUR, MINUTE } from '../../../shared/base/time'
import { marketAreas } from '../../../shared/market/marketplace'
import type { Failure, Site } from '../../../stand-ins/server'
import { requestsOf } from '../requests'
import { byDay, type Life, type Plan, type RareEvents } from './plan'

/** What services answer only from time to time. */
export const rareAnswers: RareEvents = {
  /** For a while a service has no products, purchases, stores or questions, or only every other one. */
  shortLists(plan, { world }) {
    const { dice, smartstore, toss, st11, ownerclan, backend, time, history } = world
    const lists: [name: string, site: Site<any>, route: string][] = [
      ['products at SmartStore', smartstore.center, 'POST /api/products/list/search'],
      [
        'products at Toss',
        toss.api,
        'GET /api-public/v2/shopping-internal/product-items/grouped-by-products',
      ],
      ['products at 11번가', st11.office, 'GET /product/SellProductAjaxAction.tmall'],
      ['purchases at the supplier', ownerclan.api, 'POST /v1/graphql allOrders'],
      ['stores at the backend', backend.site, 'GET /stores'],
      ['questions at SmartStore', smartstore.center, 'GET /api/v3/contents/comments/pages'],
      ['questions at Toss', toss.api, 'GET /api-public/v3/shopping-chat/rooms'],
    ]
    for (let count = 0; count < 3; count++) {
      const [name, site, route] = dice.pick(lists)
      const part = dice.pick([0, 0.5])
      plan(byDay(world), () => {
        history.add(`lists only ${part} of the ${name}`)
        const end = site.fail(route, { change: (body) => shortened(body, part) })
        // Our own backend counts what has been missing for longer as deleted.
        time.after(site === backend.site ? 8 * MINUTE : 30 * MINUTE, () => {
          end()
          history.add(`lists all ${name} again`)
        })
      })
    }
  },

  /** A service says in a good answer that it has failed. */
  falseSuccess: (plan, life) =>
    failing(plan, life, 'everything', 'says "Internal server error" with status 200', 20 * MINUTE, {
      status: 200,
      body: 'Internal server error',
      contentType: 'text/html',
    }),

  /** A guard before the service takes the application for an attack. */
  blocked: (plan, life) =>
    failing(plan, life, 'everything', 'blocks us for three minutes', 3 * MINUTE, {
      status: 403,
      body: '<html><body>Access Denied</body></html>',
      contentType: 'text/html',
    }),

  /** Only the pages of orders. */
  maintenance: (plan, life) =>
    failing(plan, life, 'orders', 'works on its pages of orders', 2 * HOUR, {
      status: 503,
      body: '<html><body>서비스 점검 중입니다.</body></html>',
      contentType: 'text/html',
    }),

  /** The network is gone for a minute, right after something was sent. */
  cutOff(plan, { world, seller: { computer } }) {
    for (let count = 0; count < 5; count++) {
      plan(byDay(world), () =>
        computer.atNextChange(() => {
          world.history.add('no network for a minute')
          computer.online = false
          world.time.after(MINUTE, () => void (computer.online = true))
        }),
      )
    }
  },

  /** The supplier lets nobody in. */
  supplierRefuses(plan, { world, wellness }) {
    plan(byDay(world), () => {
      const over = wellness.trouble('the supplier refuses all accounts')
      const end = world.ownerclan.auth.fail('POST /auth', { status: 401, body: { message: 'Unauthorized' } })
      world.time.after(3 * HOUR, () => {
        end()
        over()
      })
    })
  },
}

function failing(
  plan: Plan,
  { world, wellness }: Life,
  asked: 'everything' | 'orders',
  what: string,
  lasts: number,
  failure: Failure,
) {
  const market = world.dice.pick(marketAreas)
  plan(byDay(world), () => {
    const over = wellness.trouble(`${market} ${what}`, { market })
    const ends = requestsOf(world)[market][asked].map(([site, route]) => site.fail(route, failure))
    world.time.after(lasts, () => {
      for (const end of ends) end()
      over()
    })
  })
}

/** The answer with only this part of each list, as if there were no more. */
function shortened(body: unknown, part: number): unknown {
  // 11번가 writes its lists in parentheses.
  if (typeof body === 'string' && body.startsWith('('))
    return `(${JSON.stringify(shortened(JSON.parse(body.slice(1, -1)), part))})`
  if (typeof body !== 'object' || body === null) return body
  const entries = Object.entries(body).map(([name, value]): [string, unknown] => {
    if (Array.isArray(value)) return [name, value.slice(0, Math.ceil(value.length * part))]
    if (typeof value === 'number' && /total/i.test(name)) return [name, Math.ceil(value * part)]
    if (/^has(?:More|NextPage)$/.test(name)) return [name, false]
    return [name, /cursor/i.test(name) ? null : shortened(value, part)]
  })
  return Object.fromEntries(entries)
}
