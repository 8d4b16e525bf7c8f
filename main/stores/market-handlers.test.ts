import { expect, test, vi } from 'vitest'
import { marketHandlers } from './market-handlers'

test('the stores of an account that was logged in to add one are collected, those of the web edition are not', async () => {
  const channel = { channelKey: '', accountId: '', name: '' }
  const account = {
    slotKey: 'a',
    alreadyLoggedIn: false,
    channels: [
      { ...channel, registeredStoreId: 'ours', registeredManagedBy: 'app' as const },
      { ...channel, registeredStoreId: 'web' },
      channel,
    ],
  }
  const [merchants, seller] = [account.channels, account.channels[0]]
  const accountLoggedIn = vi.fn()
  const nothing: any = {}
  const { smartstore, toss, st11 } = marketHandlers({
    list: { ...nothing, listStoresWithAccounts: async () => [] },
    marketplaces: {
      ...nothing,
      toss: { loginNewAccount: async () => ({ merchants }) },
      st11: { loginNewAccount: async () => ({ seller }) },
    },
    credentialSlots: nothing,
    smartstore: { ...nothing, loginNewAccount: async () => account, loginAccount: async () => account },
    logins: { ...nothing, accountLoggedIn },
    accountsChecked() {},
  })
  expect(await smartstore.loginNewAccount()).toBe(account)
  expect(await smartstore.loginAccount('a')).toBe(account)
  await toss.loginNewAccount()
  await st11.loginNewAccount()
  expect(accountLoggedIn.mock.calls).toEqual([
    ['naver', ['ours']],
    ['naver', ['ours']],
    ['toss', ['ours']],
    ['st11', ['ours']],
  ])
})

test('a password is saved only when it is known to which marketplace it goes', async () => {
  const nothing: any = {}
  const stores = new Set<string>()
  const savedTo: string[] = []
  const storeMarkets = (storeId: string) => (stores.has(storeId) ? 'toss' : 'naver')
  const { smartstore } = marketHandlers({
    list: {
      get: (storeId) => (stores.has(storeId) ? nothing : undefined),
      ...nothing,
      storeMarkets,
      listStoresWithAccounts: async () => [...stores.add('a')].map(() => nothing),
    },
    marketplaces: nothing,
    credentialSlots: nothing,
    smartstore: nothing,
    logins: { ...nothing, saveCredential: (storeId) => savedTo.push(storeMarkets(storeId)) },
    accountsChecked() {},
  })
  await smartstore.saveCredential('a', 'hana', 'secret')
  expect(savedTo).toEqual(['toss'])
})
