import { standInBackend } from '../../stand-ins/backend'
import { type Ground, startGround } from '../../stand-ins/ground'
import { standInOwnerclan } from '../../stand-ins/ownerclan'
import { standInSmartstore } from '../../stand-ins/smartstore'
import { trialShop } from '../../stand-ins/trial'

/** The outside world of the demo. */
export interface Shop {
  ground: Ground
  backend: ReturnType<typeof standInBackend>
  ownerclan: ReturnType<typeof standInOwnerclan>
  smartstore: ReturnType<typeof standInSmartstore>
  trial: ReturnType<typeof trialShop>
  stop(): Promise<void>
}

export async function startShop(): Promise<Shop> {
  const backend = standInBackend()
  const ownerclan = standInOwnerclan()
  const trial = trialShop()
  const smartstore = standInSmartstore()
  const ground = await startGround([backend.site, ...ownerclan.sites, ...smartstore.sites, ...trial.sites])
  return { ground, backend, ownerclan, smartstore, trial, stop: () => ground.stop() }
}
