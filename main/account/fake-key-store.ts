import type { KeyStore } from '../../platform/shell'

/** For tests. Reads only what it wrote under the same key, as long as it is there. */
export function fakeKeyStore(key = 'first key') {
  const store = {
    key,
    present: true,
    ready: Promise.resolve(),
    available: () => store.present,
    encrypt: (text: string) => Buffer.from(`${store.key}\n${text}`).toReversed(),
    decrypt(bytes: Uint8Array) {
      const [usedKey, ...text] = Buffer.from(bytes.toReversed()).toString().split('\n')
      if (!store.present || usedKey !== store.key) throw new Error('Not readable with this key')
      return text.join('\n')
    },
  } satisfies KeyStore & { key: string; present: boolean }
  return store
}
