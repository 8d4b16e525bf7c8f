import { buySoldGoods } from '../../stand-ins/bought-goods'
import { standInBackend } from '../../stand-ins/backend'
import { type FakeServer, startFakeServer } from '../../stand-ins/server'
import { standInOwnerclan } from '../../stand-ins/ownerclan'
import { standInSmartstore } from '../../stand-ins/smartstore'
import { standInToss } from '../../stand-ins/toss'
import { standInSt11 } from '../../stand-ins/st11'
import { trialShop } from '../../stand-ins/trial'
import { standInUpdates } from '../../stand-ins/updates'

/** Stand-ins for all outside services. */
export interface StandIns {
  server: FakeServer
  backend: ReturnType<typeof standInBackend>
  ownerclan: ReturnType<typeof standInOwnerclan>
  smartstore: ReturnType<typeof standInSmartstore>
  toss: ReturnType<typeof standInToss>
  st11: ReturnType<typeof standInSt11>
  trial: ReturnType<typeof trialShop>
  updates: ReturnType<typeof standInUpdates>
  stop(): Promise<void>
}

export async function startStandIns(): Promise<StandIns> {
  const ownerclan = standInOwnerclan()
  // Both callbacks use the one warehouse: a partner registered at the backend is marked as
  // registered there, and an item is looked up in the same stock that the orders are bought from.
  const backend = standInBackend({
    registerPartner: (userName) => {
      ownerclan.warehouse.account(userName).registered = true
    },
    supplierItem: (itemKey) => ownerclan.warehouse.items.get(itemKey),
  })
  const trial = trialShop()
  const smartstore = standInSmartstore()
  const toss = standInToss()
  // The application makes no pauses here.
  toss.registration.mostPerMinute = 1000
  const st11 = standInSt11()
  const updates = standInUpdates()
  // This needs the orders of all three markets, and it is done before the server can answer a
  // request.
  buySoldGoods(ownerclan.warehouse, { smartstore: smartstore.orders, toss: toss.orders, st11: st11.orders })
  const server = await startFakeServer([
    ...backend.sites,
    ...ownerclan.sites,
    ...smartstore.sites,
    ...toss.sites,
    ...st11.sites,
    ...trial.sites,
    updates.site,
  ])
  return { server, backend, ownerclan, smartstore, toss, st11, trial, updates, stop: () => server.stop() }
}
