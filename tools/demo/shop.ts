import { standInBackend } from '../../stand-ins/backend'
import { type Ground, startGround } from '../../stand-ins/ground'
import { standInOwnerclan } from '../../stand-ins/ownerclan'
import { trialShop } from '../../stand-ins/trial'

/** The outside world of the demo. */
export interface Shop {
  ground: Ground
  backend: ReturnType<typeof standInBackend>
  ownerclan: ReturnType<typeof standInOwnerclan>
  trial: ReturnType<typeof trialShop>
  stop(): Promise<void>
}

export async function startShop(): Promise<Shop> {
  const backend = standInBackend()
  const ownerclan = standInOwnerclan()
  const trial = trialShop()
  const ground = await startGround([backend.site, ...ownerclan.sites, ...trial.sites])
  return { ground, backend, ownerclan, trial, stop: () => ground.stop() }
}
