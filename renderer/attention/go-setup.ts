import type { StoreSetupView } from '../../shared/stores/store-setup-record'
import type { Home, SetupStepId } from '../frame/home-parts'
import { notifySetupChanged } from '../ui/hooks'
import { logIn } from './log-in'

/** Leads to the place where a set-up step is done. */
export function goSetup(home: Home, { storeId, title }: StoreSetupView, step: SetupStepId): void {
  switch (step) {
    case 'login':
      void logInFirst(home, storeId, title)
      break
    case 'orders':
      home.go('orders', { settings: true, storeId })
      break
    case 'register':
      home.go('products', { storeId, step })
      break
    case 'ownerclan':
    case 'center':
      home.go('stores', { storeId, step })
  }
}

async function logInFirst({ isCurrent, data }: Home, storeId: string, title: string) {
  await logIn(isCurrent, storeId, title)
  if (!isCurrent()) return
  notifySetupChanged()
  data.tell('logins')
}
