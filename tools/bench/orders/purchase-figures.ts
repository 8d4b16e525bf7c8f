/*
 * Checks that each order is purchased exactly once however often buying is interrupted. Every
 * order goes through several launches of the ordering, which hand on their journal file, while a
 * fake supplier server fails at random operations. Some launches are cut off from the network
 * midway; the last runs undisturbed. The warehouse's count of purchases and the last failure code
 * then decide how the order is scored.
 */
import { copyFileSync, existsSync } from 'node:fs'
import { join } from 'node:path'
import type { OrderLine, OrderSheet } from '../../../shared/orders/order-line'
import { someLine } from '../../../shared/orders/some-line'
import { Dice } from '../../../stand-ins/dice'
import { standInOwnerclan } from '../../../stand-ins/ownerclan'
import { hanaOwnerclan } from '../../../stand-ins/seed'
import { startFakeServer } from '../../../stand-ins/server'
import { systemClock } from '../../../main/base/clock'
import { codeOf } from '../../../main/base/errors'
import { HttpClient } from '../../../main/base/http-client'
import { Sockets } from '../../../main/base/sockets'
import { OwnerclanClient } from '../../../main/ownerclan/client'
import { OwnerclanOrdering } from '../../../main/ownerclan/purchases/ordering'
import type { FigureGroup } from '../figure'
import { inFolder } from '../measure'

const ORDERS = 300
/**
 * Three tries that may fail or be killed, and a last one without either.
 */
const TRIES = 4
/**
 * CreateOrder fills three of the six places, so half of the failures hit the purchase itself.
 */
const OPERATIONS = ['allOrders', 'item', 'SimulateCreateOrder', 'CreateOrder', 'CreateOrder', 'CreateOrder']
/**
 * Entries with carriedOut fail only in the answer: the purchase has been made although the client
 * hears otherwise. Trying those again blindly would buy twice.
 */
const FAILURES = [
  { ending: 'dropped' },
  { carriedOut: true, ending: 'dropped' },
  { status: 502 },
  { carriedOut: true, status: 502 },
  { status: 401 },
  { status: 503 },
  { carriedOut: true, body: {} },
  { body: '<html>' },
  { delayMs: 60 },
] as const

/**
 * Waits inside the client and the ordering end at once, so retries cost no time. The killing below
 * uses the system clock, whose sleep is real.
 */
const clock = { ...systemClock, sleep: async () => {} }

function someOrder(number: number): { line: OrderLine; sheet: OrderSheet } {
  // The ending keeps one number from being the start of another: order-1-x doesn't begin
  // order-10-x.
  const orderNo = `order-${number}-x`
  const line = someLine({
    orderNo,
    productOrderNo: `${orderNo}-1`,
    orderedAt: Date.now(),
    ownerclan: { state: 'not-ordered', linkCount: 0 },
  })
  const { storeId, productOrderNo, productName } = line
  const product = { productOrderNo, productName, option: '', quantity: 1, sellerProductCode: 'W0A1B2E' }
  const sheet: OrderSheet = {
    storeId,
    orderNo,
    receiverName: `손님${number}`,
    receiverTelNo1: `010-0000-${1000 + number}`,
    receiverTelNo2: '',
    receiverZipCode: '99001',
    receiverIntegratedAddress: '',
    receiverDisplayBaseAddress: '가온특별시 나래구 다솜로 12',
    receiverDisplayDetailAddress: '',
    productOrderMemo: '',
    individualCustomUniqueCode: '',
    products: [product],
  }
  return { line, sheet }
}

/** The ordering of an application that can be killed: what it has sent arrives, but it does nothing more. */
function launch(http: HttpClient, journalFile: string, { line, sheet }: ReturnType<typeof someOrder>) {
  let killed = false
  // After the kill a request gets a promise that never settles, so the ordering halts at its next
  // request without seeing an error it could handle. Requests already sent still reach the
  // supplier.
  const send: HttpClient['send'] = (...call) => (killed ? new Promise(() => {}) : http.send(...call))
  const ordering = new OwnerclanOrdering({
    clock,
    client: new OwnerclanClient({ clock, http: { send } }),
    journalFile,
    getStore: async (storeId) => ({
      storeId,
      title: '하나',
      serviceCenterPhone: '02-000-0000',
      ownerclanUserName: hanaOwnerclan.userName,
      ownerclanPassword: hanaOwnerclan.password,
    }),
    getSheet: () => sheet,
    getLines: () => [line],
    orderedLines: () => [line],
    hasManual: () => false,
    refresh: () => {},
    refreshLater: () => {},
    publish: () => {},
    reportStock: async () => 'reported',
    matched: () => line.ownerclan,
  })
  const automatic = { isOurs: async () => true, eligible: () => true, beforePlace: () => {} }
  return {
    /** Returns the code of the failure. */
    buy: () =>
      ordering.place({ ...line, productOrderNos: [line.productOrderNo] }, {}, automatic).then(
        () => undefined,
        (error: unknown) => codeOf(error),
      ),
    kill() {
      killed = true
    },
  }
}

export const purchaseFigures: FigureGroup = {
  /**
   * Buys each order again and again, while the application is killed and the supplier fails before, while and after the
   * purchase. What the supplier has sold in the end must be one, or none where the order shows as uncertain.
   */
  purchases: () =>
    inFolder(async (folder) => {
      const { sites, api, warehouse } = standInOwnerclan()
      const server = await startFakeServer(sites)
      // All connections lead to the fake server, whatever host a request names.
      const http = new HttpClient({ clock: systemClock, connection: new Sockets(() => server.address) })
      const dice = new Dice(20_270_101)
      let wrong = 0
      let uncertain = 0
      for (let number = 0; number < ORDERS; number++) {
        const order = someOrder(number)
        let journal = join(folder, `${number}.json`)
        let failure: string | undefined
        for (let left = TRIES; left > 0; left--) {
          api.clearFailures()
          const isLast = left === 1
          if (!isLast) {
            const operation = dice.pick(OPERATIONS)
            api.fail(`POST /v1/graphql ${operation}`, { ...dice.pick(FAILURES), times: dice.whole(1, 4) })
          }
          const application = launch(http, journal, order)
          const buying = application.buy()
          // The last try is always awaited, so failure ends up with its outcome, or undefined if
          // it succeeded. About half of the earlier ones run to their end as well.
          if (isLast || dice.roll() < 0.5) failure = await buying
          else {
            await systemClock.sleep(dice.whole(0, 90))
            application.kill()
            const found = journal
            // The killed ordering still exists in this process and might write to its file. The
            // next launch therefore gets a copy under a new name, as it was at the kill; if
            // nothing had been written, it starts without a journal.
            journal = join(folder, `${number}-${left}.json`)
            if (existsSync(found)) copyFileSync(found, journal)
          }
        }
        const bought = warehouse.boughtFor(order.sheet.orderNo).length
        // None bought and OC_UNCERTAIN counts as uncertain. None bought with any other outcome is
        // wrong, and so are two purchases. Exactly one is right, even if the last try reported a
        // failure.
        if (bought === 0 && failure === 'OC_UNCERTAIN') uncertain++
        else if (bought !== 1) wrong++
      }
      http.stop()
      await server.stop()
      return [
        { name: 'purchases-not-made-once-of-300', value: wrong, unit: 'orders', goal: 0 },
        { name: 'purchases-left-uncertain-of-300', value: uncertain, unit: 'orders' },
      ]
    }),
}
