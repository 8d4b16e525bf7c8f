import { call, optional, record, text } from './define'

/** Serves stores of every market: the main process hands each call to the store's own. */
export const smartstore = {
  listAccountChannels: call<() => unknown>([]),
  loginNewAccount: call<() => unknown>([]),
  loginAccount: call<(slotKey: string) => unknown>([text]),
  status: call<(storeId: string, options?: Record<string, unknown>) => unknown>([text, optional(record)]),
  login: call<(storeId: string, title?: string) => unknown>([text, optional(text)]),
  logout: call<(storeId: string) => unknown>([text]),
  openInCenter: call<(storeId: string, productOrderNo?: string) => void>([text, optional(text)]),
  getCredential: call<(storeId: string) => unknown>([text]),
  saveCredential: call<(storeId: string, username: string, password: string) => void>([text, text, text]),
  clearCredential: call<(storeId: string) => void>([text]),
}

export const toss = {
  loginNewAccount: call<() => unknown>([]),
}

export const st11 = {
  loginNewAccount: call<() => unknown>([]),
}
