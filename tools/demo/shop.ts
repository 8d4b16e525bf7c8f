import { type Ground, startGround } from '../../stand-ins/ground'
import { trialShop } from '../../stand-ins/trial'

/** The outside world of the demo. */
export interface Shop {
  ground: Ground
  trial: ReturnType<typeof trialShop>
  stop(): Promise<void>
}

export async function startShop(): Promise<Shop> {
  const trial = trialShop()
  const ground = await startGround([...trial.sites])
  return { ground, trial, stop: () => ground.stop() }
}
