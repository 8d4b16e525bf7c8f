import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach } from 'vitest'
import { MINUTE } from '../../shared/base/time'
import type { OrderSheet } from '../../shared/orders/order-line'
import { someLine } from '../../shared/orders/some-line'
import type { OwnerclanOrderInput } from '../../shared/ownerclan/purchase-record'
import { standInOwnerclan } from '../../stand-ins/ownerclan'
import { hanaOwnerclan } from '../../stand-ins/seed'
import { type FakeServer, startFakeServer } from '../../stand-ins/server'
import { systemClock } from '../../main/base/clock'
import { HttpClient } from '../../main/base/http-client'
import { Sockets } from '../../main/base/sockets'
import { OwnerclanClient } from '../../main/ownerclan/client'
import { PurchaseOverlay } from '../../main/ownerclan/line-overlay'
import { OwnerclanOrdering } from '../../main/ownerclan/purchases/ordering'
import type { StockObservation } from '../../main/ownerclan/stock-reporter'

export const CREATE = 'POST /v1/graphql CreateOrder'
export const TOWEL = { sellerProductCode: 'W0A1B2E', option: '' }
const CHAIR = { sellerProductCode: 'W0A1B2C', option: '색상: 샌드' }

/** The supplier and shops that buy there, for the tests of a file. */
export function orderingSetup() {
  const supplier = standInOwnerclan()
  const { api, warehouse } = supplier
  const hana = warehouse.account(hanaOwnerclan.userName)
  /** How long a purchase waits for its answer, and by how much the clock has moved. */
  const time = { patience: 2 * MINUTE, late: 0 }
  // Taken once, so the clock shows this moment until a test raises time.late: with 5 * MINUTE it
  // shows five minutes later.
  const begun = Date.now()
  const clock = {
    ...systemClock,
    // Stands still otherwise: a busy machine would have purchases checked anew.
    now: () => begun + time.late,
    sleep: async () => {},
    // Only a delay of exactly two minutes is replaced, and patience is read as the timer is set,
    // so a test must change it before that. With patience at 50 such a timer gets 50 ms, while one
    // of 3000 ms keeps its length.
    after: (ms: number, work: () => void) => systemClock.after(ms === 2 * MINUTE ? time.patience : ms, work),
  }
  // The address is looked up only when a connection needs it, because the server gets its value
  // later, in beforeAll.
  const http = new HttpClient({ clock, connection: new Sockets(() => server.address) })
  let server: FakeServer
  let folder: string

  beforeAll(async () => {
    server = await startFakeServer(supplier.sites)
  })
  beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), 'ordering-'))
    warehouse.purchases.length = 0
    hana.balance = 1_000_000
  })
  afterEach(() => {
    api.clearFailures()
    api.forgetCalls()
    warehouse.item('W0A1B2C').sender = 'W0A'
    warehouse.listedAfterMs = 0
    // The clock and the tests hold this same object, so its fields are reset in place.
    Object.assign(time, { patience: 2 * MINUTE, late: 0 })
    rmSync(folder, { recursive: true })
  })
  afterAll(async () => {
    http.stop()
    await server.stop()
  })

  /** An order of two lines, and the ordering of an application that starts on the same files each time. */
  function shop(journal = 'journal.json') {
    // The index ties products to lines: the towel becomes line-0 and the chair line-1. The sheet
    // below looks up option and code by the same index, so both must keep this order.
    const lines = [TOWEL, CHAIR].map((product, index) =>
      someLine({
        ...product,
        orderNo: 'order-1',
        productOrderNo: `line-${index}`,
        orderedAt: Date.now(),
        settlementAmount: 20_000,
        ownerclan: { state: 'not-ordered', linkCount: 0 },
      }),
    )
    const sheet: OrderSheet = {
      storeId: 's',
      orderNo: 'order-1',
      receiverName: '김다솜',
      receiverTelNo1: ' ',
      receiverTelNo2: '010-0000-1111',
      receiverZipCode: '04001',
      receiverIntegratedAddress: '서울시 마포구 1 101호',
      receiverDisplayBaseAddress: '서울시 마포구 1',
      receiverDisplayDetailAddress: '101호',
      productOrderMemo: '문 앞',
      individualCustomUniqueCode: '',
      products: lines.map(({ productOrderNo, productName, quantity }, index) => ({
        productOrderNo,
        productName,
        quantity,
        option: [TOWEL, CHAIR][index]?.option ?? '',
        sellerProductCode: [TOWEL, CHAIR][index]?.sellerProductCode ?? '',
      })),
    }
    const reports: StockObservation[] = []
    const manual = new Set<string>()
    const overlay = new PurchaseOverlay()
    const client = new OwnerclanClient({ clock, http })
    const account = { ownerclanUserName: hana.userName, ownerclanPassword: hana.password }
    let ordering: OwnerclanOrdering
    const refreshed: string[] = []
    // Reads the variable at each call, so after a restart the rows come from the newest ordering.
    // The variable must be set by then, so start calls this after the construction.
    const publish = () => {
      for (const line of lines) {
        overlay.lay(line, { rows: ordering.purchasesOf(line) })
      }
    }
    // Calling it again acts as a restart: a new ordering opens the same journal file, while the
    // lines, the client, the overlay and the records of calls carry over.
    const start = () => {
      ordering = new OwnerclanOrdering({
        clock,
        client,
        journalFile: join(folder, journal),
        getStore: async (storeId) => ({
          storeId,
          title: '하나',
          serviceCenterPhone: '02-000-0000',
          ...account,
          minMarginRate: 45,
        }),
        // Each collection brings a new one.
        getSheet: () => ({ ...sheet }),
        getLines: () => lines,
        orderedLines: () => lines,
        hasManual: (_, numbers) => numbers.some((number) => manual.has(number)),
        refresh: (storeId) => void refreshed.push(storeId),
        refreshLater: (storeId) => void refreshed.push(`${storeId} later`),
        publish,
        matched: overlay.matched,
        reportStock: async (report) => (reports.push(report), 'reported'),
      })
      publish()
      return ordering
    }
    const numbers = lines.map(({ productOrderNo }) => productOrderNo)
    const order = { storeId: 's', orderNo: 'order-1', productOrderNos: numbers }
    // The first start happens here. The ordering in this object stays that first one, so after
    // another start a test must use what that call returned.
    return { start, order, lines, sheet, reports, manual, client, account, refreshed, ordering: start() }
  }

  /** Somebody has bought the same by hand, at the supplier's own site. */
  const boughtElsewhere = (sheet: OrderSheet, memo: string, itemKey = 'W0A1B2E') => {
    // Goes straight to the warehouse, past the ordering and its journal. It takes the second
    // telephone number, as the first is blank in the sheet. The chair is part of it whatever
    // itemKey says, with the option's value '샌드' without its label '색상'.
    const input: OwnerclanOrderInput = {
      recipient: {
        name: sheet.receiverName,
        phoneNumber: sheet.receiverTelNo2,
        destinationAddress: { addr1: '', addr2: '', postalCode: '' },
      },
      sender: { name: '', phoneNumber: '' },
      products: [
        { itemKey, quantity: 1, optionAttributes: [] },
        { itemKey: 'W0A1B2C', quantity: 1, optionAttributes: ['샌드'] },
      ],
      note: memo,
      sellerNote: '',
      ordererNote: '',
    }
    return warehouse.buy(hana, input)
  }

  return {
    api,
    warehouse,
    time,
    shop,
    boughtElsewhere,
    /** The file in which an application keeps this. */
    file: (name: string) => join(folder, name),
  }
}
