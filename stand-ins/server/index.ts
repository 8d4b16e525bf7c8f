/**
 * Stand-ins for outside services: one https server that serves each site under its real host name, logs every call, and
 * fails on demand.
 *
 *     export function bookShop() {
 *       const orders = new Map<string, { id: string; state: string }>()
 *       const readers = new Map<string, { name: string }>()
 *       const shop = new Site('books.example', {
 *         session: ({ cookies }) => readers.get(cookies.reader ?? ''),
 *         who: ({ session }) => ({ account: session?.name }),
 *       })
 *       shop.on('GET /orders/:id', ({ params, session }) => {
 *         if (!session) return json({ code: 'SIGN_IN' }, 401)
 *         return json(orders.get(params.id!) ?? null)
 *       })
 *       shop.on<{ id: string }>('POST /orders', ({ body }) => {
 *         if (orders.has(body.id)) throw new Refusal(json({ code: 'TAKEN' }, 409))
 *         orders.set(body.id, { id: body.id, state: 'paid' })
 *         return noContent()
 *       })
 *       shop.event('buyer-cancels', {
 *         title: 'A buyer cancels an order',
 *         fields: ['id'],
 *         run: ({ id }) => { orders.get(id!)!.state = 'cancelled' },
 *       })
 *       return { shop, orders }
 *     }
 *
 * A test starts it, lets calls fail and reads the log. Routes are written the same way everywhere (see `route.ts`):
 *
 *     const { shop, orders } = bookShop()
 *     const server = await startFakeServer([shop])            // server.address: for the browser and the main process
 *     shop.fail('POST /orders', { status: 429, times: 2 })
 *     shop.fail('POST /orders', { carriedOut: true, ending: 'silence', who: { account: 'mina' } })
 *     shop.fail('GET /orders/:id', { change: (order) => { delete order.state } })
 *     await shop.arrived('POST /orders')
 *     expect(shop.calls('POST /orders')).toHaveLength(1)  // never sent twice
 *     await server.stop()
 */
export { type Answer, Refusal, cookie, html, json, noContent, redirect, text, withCookies } from './answer'
export { type Call, type Incoming, type LoggedCall, incomingCall } from './call'
export type { Failure } from './failure'
export { type FakeServer, type FakeServerAddress, startFakeServer } from './fake-server'
export { Site, type SiteEvent, type SiteOptions, siteOf } from './site'
export { typedValuesScript } from './typing'
