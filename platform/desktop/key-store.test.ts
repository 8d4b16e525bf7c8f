import { randomBytes } from 'node:crypto'
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, it, vi } from 'vitest'
import { DesktopKeyStore } from './key-store'

afterEach(() => vi.unstubAllEnvs())

it('gives a text back, and refuses one that was changed or written under another key', () => {
  const store = new DesktopKeyStore({ internalName: 'test', storeKey: randomBytes(32) })
  const bytes = store.encrypt('비밀 = secret')
  expect(store.available()).toBe(true)
  expect(store.decrypt(bytes)).toBe('비밀 = secret')
  expect(Buffer.from(bytes).includes('secret')).toBe(false)

  const changed = Uint8Array.from(bytes, (byte, index) => (index === bytes.length - 1 ? byte ^ 1 : byte))
  expect(() => store.decrypt(changed)).toThrow()
  expect(() => store.decrypt(bytes.subarray(0, 20))).toThrow()
  const other = new DesktopKeyStore({ internalName: 'test', storeKey: randomBytes(32) })
  expect(() => other.decrypt(bytes)).toThrow()
})

it.runIf(process.platform === 'linux')('keeps nothing when the secret service hangs', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'key-store-'))
  const silent = createServer().listen(join(folder, 'bus'))
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', `unix:path=${join(folder, 'bus')}`)
  const store = new DesktopKeyStore({ internalName: 'test' })
  await store.ready
  expect(store.available()).toBe(false)
  expect(() => store.encrypt('secret')).toThrow()
  silent.close()
  rmSync(folder, { recursive: true })
})
