import type { StoreSetupView } from '../../shared/stores/store-setup-record'
import type { Home, SetupStepId } from '../frame/home-parts'
import { ask } from '../ui/bridge'
import { toast } from '../ui/dialogs/toast'
import { notifySetupChanged } from '../ui/hooks'

/** Leads to the place where a set-up step is done. */
export function goSetup(home: Home, { storeId, title }: StoreSetupView, step: SetupStepId): void {
  switch (step) {
    case 'login':
      void logIn(home, storeId, title)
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

async function logIn({ isCurrent, data }: Home, storeId: string, title: string) {
  const answer = await ask(kovela.smartstore.login(storeId, title))
  if (!isCurrent()) return
  if (!answer.ok) toast(answer)
  notifySetupChanged()
  data.tell('logins')
}
