import { NotImplementedError } from '../../base/errors'
import type { Marketplace } from '../../stores/marketplaces'

const refuse = async () => {
  throw new NotImplementedError()
}

/** Keeps the place of a marketplace that is not built: no account of it is on this computer, and none can be added. */
export const emptyMarketplace: Marketplace<never> = {
  slots: { get: () => undefined, stores: () => [], prefer() {} },
  setStores() {},
  removeStore() {},
  checkStatus: async () => ({ state: 'logged-out' }),
  isLoginOpen: () => false,
  loginWindowStates: () => [],
  openLogin: refuse,
  getLoginStores: () => [],
  loginNewAccount: refuse,
  logout: async () => ({ state: 'logged-out' }),
  openInCenter: refuse,
  selectedSlot() {
    throw new NotImplementedError()
  },
}
