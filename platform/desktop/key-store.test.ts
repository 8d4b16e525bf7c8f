import { randomBytes } from 'node:crypto'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, it, vi } from 'vitest'
import { DesktopKeyStore } from './key-store'

afterEach(() => {
  vi.unstubAllEnvs()
  vi.useRealTimers()
})

/** The module that speaks to the key store takes long to load, and has a key at once. */
const slowModule = `
const modules = require('node:module')
const load = modules._load
modules._load = (name, ...rest) => {
  if (name !== '@napi-rs/keyring') return load(name, ...rest)
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 3500)
  return { Entry: class { getSecret = () => Buffer.alloc(32, 7) } }
}`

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

it('asks a locked store again, more and more rarely, and tells when it has opened', async () => {
  vi.useFakeTimers()
  const asked: number[] = []
  let key: Uint8Array | undefined
  const start = Date.now()
  const hostKey = async () => {
    asked.push((Date.now() - start) / 60_000)
    return key
  }
  const store = new DesktopKeyStore({ internalName: 'test', hostKey })
  const found = vi.fn()
  store.onFound(found)
  await store.ready
  await vi.advanceTimersByTimeAsync(4 * 3_600_000)
  expect(asked).toEqual([0, 1, 3, 7, 15, 31, 63, 123, 183])
  expect([store.available(), found.mock.calls.length]).toEqual([false, 0])
  key = randomBytes(32)
  await vi.advanceTimersByTimeAsync(24 * 3_600_000)
  expect([store.available(), found.mock.calls.length, asked.length]).toEqual([true, 1, 10])
})

it.runIf(process.platform === 'linux')(
  'waits for a slow computer, but not for a service that hangs',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'key-store-'))
    const silent = createServer().listen(join(folder, 'bus'))
    vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', `unix:path=${join(folder, 'bus')}`)
    const hanging = new DesktopKeyStore({ internalName: 'test' })
    const slow = join(folder, 'slow.cjs')
    writeFileSync(slow, slowModule)
    vi.stubEnv('NODE_OPTIONS', `--require=${slow}`)
    const late = new DesktopKeyStore({ internalName: 'test' })
    await Promise.all([hanging.ready, late.ready])
    expect([hanging.available(), late.available()]).toEqual([false, true])
    expect(() => hanging.encrypt('secret')).toThrow()
    silent.close()
    rmSync(folder, { recursive: true })
  },
)
