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
  const accountLoggedIn = vi.fn()
  const nothing: any = {}
  const { smartstore } = marketHandlers({
    list: nothing,
    marketplaces: nothing,
    credentialSlots: nothing,
    smartstore: { ...nothing, loginNewAccount: async () => account, loginAccount: async () => account },
    logins: { ...nothing, accountLoggedIn },
  })
  expect(await smartstore.loginNewAccount()).toBe(account)
  expect(await smartstore.loginAccount('a')).toBe(account)
  expect(accountLoggedIn.mock.calls).toEqual([
    ['naver', ['ours']],
    ['naver', ['ours']],
  ])
})

test('a password that is saved before the stores were listed goes to the right marketplace', async () => {
  const nothing: any = {}
  const stores = new Set<string>()
  const save = vi.fn()
  const { smartstore } = marketHandlers({
    list: {
      get: (storeId) => (stores.has(storeId) ? nothing : undefined),
      storeMarkets: (storeId) => (stores.has(storeId) ? 'toss' : 'naver'),
      listStoresWithAccounts: async () => [...stores.add('a')].map(() => nothing),
    },
    marketplaces: nothing,
    credentialSlots: { ...nothing, toss: { save } },
    smartstore: nothing,
    logins: nothing,
  })
  await smartstore.saveCredential('a', 'hana', 'secret')
  expect(save).toHaveBeenCalledWith('a', { username: 'hana', password: 'secret' })
})
