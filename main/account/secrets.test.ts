/*
 * Exercises the stores that keep the session token, the saved logins and the supplier's tokens in
 * encrypted files, with real files in a temporary folder and a fake key store. Each test gets a
 * new folder and key store, writes through one instance and reads through another, so what comes
 * back must have passed through the disk. Changing `keyStore.key` makes existing files unreadable,
 * and `keyStore.present` takes encryption away. The failure cases check two things: what the
 * caller sees, and what is left in the folder.
 */
import { mkdirSync, mkdtempSync, readFileSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { AuthToken } from './auth-token'
import { CredentialStore } from './credential-store'
import { FakeKeyStore } from './fake-key-store'
import { ownerclanTokenFile } from './ownerclan-token-file'

let folder: string
let keyStore: FakeKeyStore
let time = 1_700_000_000_000
/**
 * Moves on by one at each call and is not set back between tests, so no two readings are equal.
 */
const now = () => time++
const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kovela-secrets-'))
  keyStore = new FakeKeyStore()
  // The spy lives as long as the whole file, so without this the call counts below would include
  // warnings from earlier tests.
  warn.mockClear()
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

const tokenFile = () => join(folder, 'auth-token.bin')
const accountsFile = () => join(folder, 'credentials.bin')
/**
 * Every call stands for a new run of the app: same file, same key store, nothing remembered.
 */
const startToken = () => new AuthToken({ file: tokenFile(), keyStore, now })
const startAccounts = () => new CredentialStore({ file: accountsFile(), keyStore, now })
const copies = () => readdirSync(folder).filter((name) => name.includes('.undecryptable-'))

test('a token survives a restart, encrypted and for its owner only', () => {
  startToken().saveToken('secret')
  expect(startToken().loadToken()).toBe('secret')
  expect(readFileSync(tokenFile(), 'utf8')).not.toContain('secret')
  // The mask drops the file type bits: a regular file's 0o100600 becomes 0o600. Windows has no
  // such owner and group bits to compare.
  if (process.platform !== 'win32') expect(statSync(tokenFile()).mode & 0o777).toBe(0o600)
  startToken().deleteToken()
  expect(startToken().loadToken()).toBeUndefined()
  expect(warn).not.toHaveBeenCalled()
})

test('a token under a lost key is left alone until a new one replaces it, and then kept aside', () => {
  startToken().saveToken('old')
  const old = readFileSync(tokenFile())
  keyStore.key = 'second key'
  const token = startToken()
  expect(token.loadToken()).toBeUndefined()
  expect(warn).toHaveBeenCalledOnce()
  keyStore.key = 'first key'
  // The key store was only locked, but a run reads it only once.
  expect(token.loadToken()).toBeUndefined()
  // The old file must still be unreadable when the new token is saved, or no copy would be made.
  // The last `startToken()` also needs the key that 'new' was encrypted with.
  keyStore.key = 'second key'
  expect(readFileSync(tokenFile())).toEqual(old)
  token.saveToken('new')
  expect(readFileSync(join(folder, copies()[0] ?? ''))).toEqual(old)
  expect(startToken().loadToken()).toBe('new')
})

test('without a key store a token lives in memory, and nothing is written in the clear', () => {
  startToken().saveToken('old')
  keyStore.present = false
  const token = startToken()
  token.saveToken('new')
  expect(token.loadToken()).toBe('new')
  expect(startToken().loadToken()).toBeUndefined()
  // Also removes the file with 'old', written while there was a key store: deleting needs no
  // encryption.
  token.deleteToken()
  expect(readdirSync(folder)).toEqual([])
  expect(() => startAccounts().saveKovelaCredential('a@b', 'p')).toThrow(
    expect.objectContaining({ code: 'ENCRYPTION_UNAVAILABLE' }),
  )
  expect(startAccounts().getKovelaCredential()).toBeUndefined()
  expect(readdirSync(folder)).toEqual([])
})

test('a token that cannot be written down still holds', () => {
  // A directory that is not empty stands at the token's path, so no file can be written or renamed
  // to it.
  mkdirSync(join(tokenFile(), 'in the way'), { recursive: true })
  const token = startToken()
  token.saveToken('new')
  expect(token.loadToken()).toBe('new')
  token.deleteToken()
  expect(token.loadToken()).toBeUndefined()
})

test('each store has its own login, whatever its id', () => {
  const accounts = startAccounts()
  accounts.saveKovelaCredential(' a@b ', ' p ')
  // `__proto__`, `constructor` and `toString` exist on every plain object, so a careless lookup by
  // store id would find something that was never saved. The username loses its outer spaces, while
  // the password keeps them.
  accounts.saveSmartstoreCredential('__proto__', ' hana ', ' pw ', 'naver')
  accounts.saveTossCredential('constructor', 'toss', 'pw')
  accounts.saveSt11Credential('s', 'st11', 'pw')
  accounts.saveSmartstoreLoginMethod('__proto__', 'commerce')
  // Choosing a method for a store without a login must not create one, hence the undefined below.
  accounts.saveSmartstoreLoginMethod('unknown', 'naver')
  accounts.clearSt11Credential('s')

  const later = startAccounts()
  expect(later.getKovelaCredential()).toEqual({ email: ' a@b ', password: ' p ' })
  expect(later.getSmartstoreCredential('__proto__')).toEqual({
    username: 'hana',
    password: ' pw ',
    method: 'commerce',
  })
  expect(later.getTossCredential('constructor')).toEqual({ username: 'toss', password: 'pw' })
  expect(later.getTossCredential('toString')).toBeUndefined()
  expect(later.getSmartstoreCredential('unknown')).toBeUndefined()
  expect(later.getSt11Credential('s')).toBeUndefined()
  expect(() => later.saveTossCredential('s', 'toss', '  ')).toThrow(
    expect.objectContaining({ code: 'INVALID_CREDENTIAL' }),
  )
})

test('saved logins that cannot be read just now are never replaced by a new one alone', () => {
  startAccounts().saveTossCredential('a', 'toss', 'pw')
  keyStore.key = 'second key'
  // Each round meets a file written under another key: 'a' under the first, then 'b', 'c' and 'd'.
  // That sets four files aside, of which three remain.
  for (const storeId of ['b', 'c', 'd', 'e']) {
    startAccounts().saveTossCredential(storeId, 'toss', 'pw')
    keyStore.key += '+'
  }
  expect(copies()).toHaveLength(3)

  rmSync(accountsFile())
  mkdirSync(accountsFile())
  expect(() => startAccounts().saveTossCredential('f', 'toss', 'pw')).toThrow(
    expect.objectContaining({ code: 'CREDENTIAL_WRITE_FAILED' }),
  )
  expect(statSync(accountsFile()).isDirectory()).toBe(true)
})

test('a key store that fails at the moment of saving costs nothing', () => {
  startAccounts().saveTossCredential('a', 'toss', 'pw')
  keyStore.key = 'second key'
  // Fails once only. If saving moved the unreadable file away before encrypting, the login of 'a'
  // would be gone from its path when the first key returns.
  vi.spyOn(keyStore, 'encrypt').mockImplementationOnce(() => {
    throw new Error('locked')
  })
  expect(() => startAccounts().saveTossCredential('b', 'toss', 'pw')).toThrow(
    expect.objectContaining({ code: 'CREDENTIAL_WRITE_FAILED' }),
  )
  keyStore.key = 'first key'
  expect(startAccounts().getTossCredential('a')).toBeDefined()
})

test('forgetting an account that nobody saved writes an empty document', () => {
  startAccounts().clearKovelaCredential()
  expect(keyStore.decrypt(readFileSync(accountsFile()))).toBe('{}')
})

test('supplier tokens come back as they were, and from a damaged file none', () => {
  const file = join(folder, 'ownerclan-tokens.bin')
  const storage = ownerclanTokenFile({ file, keyStore })
  expect(storage.load()).toEqual({})
  storage.save({ account: { token: 't', expiresAt: 1 } })
  expect(storage.load()).toEqual({ account: { token: 't', expiresAt: 1 } })
  writeFileSync(file, 'damaged')
  expect(storage.load()).toEqual({})
  storage.save({})
  // Unlike the logins, a damaged token file is overwritten with no copy kept beside it.
  expect(readdirSync(folder)).toEqual(['ownerclan-tokens.bin'])
})
