import { createHash, generateKeyPairSync, randomBytes, randomInt, sign } from 'node:crypto'
import { existsSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { feedTarget, isNewer, readRelease, type Release } from './feed'
import { signedText } from './signed-text.mjs'
import { UpdateEngine, type UpdateEvent } from './update-engine'

const ours = generateKeyPairSync('ed25519')
const other = generateKeyPairSync('ed25519')
const publicKey = ours.publicKey.export({ format: 'der', type: 'spki' }).toString('base64')

const release = (bytes: Buffer, version = '1.2.0'): Release => ({
  version,
  file: `app-${version}.exe`,
  size: bytes.length,
  sha512: createHash('sha512').update(bytes).digest('hex'),
})
const feedOf = (one: Release, { signed = one, target = feedTarget, key = ours.privateKey } = {}) => {
  const signature = sign(null, Buffer.from(signedText(target, signed)), key).toString('base64')
  return JSON.stringify({ ...one, signature })
}

let folder: string
let engine: UpdateEngine | undefined
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'updates-'))
})
afterEach(() => {
  engine?.stop()
  rmSync(folder, { recursive: true, force: true })
})

function open(files: Record<string, string | Buffer>, version = '1.1.9') {
  const events: string[] = []
  const quit = vi.fn()
  engine = new UpdateEngine({
    folder,
    version,
    feed: 'https://feed/',
    publicKeys: [other.publicKey.export({ format: 'der', type: 'spki' }).toString('base64'), publicKey],
    async open(url) {
      const content = files[url.replace('https://feed/', '')]
      if (content === undefined) throw new Error('404')
      return Readable.from([Buffer.from(content)], { objectMode: false })
    },
    installer: () => ({ unattended: true, command: () => ['true', []] }),
    quit,
  })
  engine.on((event: UpdateEvent) => void events.push(event.kind))
  return { engine, events, quit }
}

test('takes no package in which one byte is wrong, and no feed that says anything but what was signed', async () => {
  const bytes = randomBytes(300)
  const right = release(bytes)
  for (let round = 0; round < 1000; round++) {
    const text = feedOf(right)
    const at = randomInt(text.length)
    const changed = `${text.slice(0, at)}${String.fromCharCode(text.charCodeAt(at) ^ (1 << randomInt(5)))}${text.slice(at + 1)}`
    let read: Release | undefined
    try {
      read = readRelease(changed, [publicKey])
    } catch {}
    // Base64 has letters whose last bits mean nothing: what was signed is unchanged then.
    if (read !== undefined) expect(read).toEqual(right)
  }
  for (const wrong of [
    feedOf(right, { key: other.privateKey }),
    feedOf(right, { target: 'another-system' }),
    feedOf({ ...right, version: '9.0.0' }, { signed: right }),
    feedOf({ ...right, file: '../main.js' }),
    '{}',
    'null',
  ]) {
    expect(() => readRelease(wrong, [publicKey])).toThrow()
  }
  const damaged = Buffer.from(bytes)
  damaged[randomInt(300)]! ^= 1
  for (const content of [damaged, bytes.subarray(1), Buffer.concat([bytes, bytes])]) {
    const { engine, events } = open({ [`${feedTarget}.json`]: feedOf(right), [right.file]: content })
    await engine.check()
    await expect.poll(() => events.at(-1)).toBe('error')
    expect(events).not.toContain('downloaded')
    expect(readdirSync(folder)).toEqual([])
    engine.stop()
  }
})

test.each([
  ['1.2.0', '1.1.9', true],
  ['1.10.0', '1.9.9', true],
  ['2.0.0', '1.9.9', true],
  ['1.1.9', '1.1.9', false],
  ['1.1.8', '1.1.9', false],
  ['0.9.9', '1.0.0', false],
])('%s after %s: newer is %s', (version, current, newer) => {
  expect(isNewer(version, current)).toBe(newer)
})

test('downloads once, also over a restart, and installs only what is still whole', async () => {
  const bytes = randomBytes(300_000)
  const right = release(bytes)
  const files = { [`${feedTarget}.json`]: feedOf(right), [right.file]: bytes }
  writeFileSync(join(folder, 'app-1.1.9.exe'), 'the version before')
  const first = open(files)
  await first.engine.check()
  await expect.poll(() => first.events.at(-1)).toBe('downloaded')
  expect(readdirSync(folder)).toEqual([right.file])
  first.engine.stop()

  const later = open({ [`${feedTarget}.json`]: feedOf(right) })
  await later.engine.check()
  await expect.poll(() => later.events).toEqual(['available', 'downloaded'])
  writeFileSync(join(folder, right.file), 'something else')
  later.engine.quitAndInstall('attended')
  expect([later.quit.mock.calls.length, later.events.at(-1)]).toEqual([0, 'error'])
})

test('a damaged package is not loaded again at each look', async () => {
  const right = release(randomBytes(300))
  const { engine, events } = open({ [`${feedTarget}.json`]: feedOf(right), [right.file]: randomBytes(300) })
  await engine.check()
  await expect.poll(() => events.at(-1)).toBe('error')
  events.length = 0
  await expect(engine.check()).rejects.toThrow('damaged')
  expect(events).toEqual(['error'])
})

test('tells when there is nothing newer, and when the feed cannot be read', async () => {
  const same = open({ [`${feedTarget}.json`]: feedOf(release(randomBytes(3), '1.1.9')) })
  await same.engine.check()
  expect([same.events, existsSync(join(folder, 'app-1.1.9.exe'))]).toEqual([['none'], false])
  same.engine.stop()
  const silent = open({})
  await expect(silent.engine.check()).rejects.toThrow('404')
  expect(silent.events).toEqual(['error'])
})
