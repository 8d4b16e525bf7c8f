import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { CenterCredential, NaverLoginMethod } from '../../../../shared/account/center-credential'
import { CredentialStore } from '../../../account/credential-store'
import { FakeKeyStore } from '../../../account/fake-key-store'
import { fakeClock } from '../../../base/fake-clock'
import { recordedLog } from '../../../diagnostics/recorded-log'
import { CenterCredentials } from './center-credentials'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'center-credentials-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

const typed = { username: ' hana ', password: ' pass ' }
const kept = { username: 'hana', password: ' pass ' }

function begin({ available = true } = {}) {
  const clock = fakeClock()
  const logged = recordedLog()
  const keyStore = Object.assign(new FakeKeyStore(), { available: () => available })
  const store = new CredentialStore({
    file: join(folder, 'credentials.bin'),
    keyStore,
    now: () => clock.now(),
  })
  const setting = { autoSave: true }
  const center = new CenterCredentials({ clock, credentials: store, autoSave: () => setting.autoSave })
  return { clock, store, setting, center, codes: () => logged.map(({ code }) => code) }
}

test.each<[string, CenterCredential | undefined, boolean, object]>([
  ['another password', { username: 'hana', password: 'new' }, true, { username: 'hana', password: 'new' }],
  ['the same account', typed, false, kept],
  ['only spaces', { username: 'hana', password: '  ' }, false, kept],
  ['nothing', undefined, false, { ...kept, method: 'commerce' }],
  ['nothing in the form', { username: '', password: '' }, false, { ...kept, method: 'commerce' }],
])('after a login with %s typed keeps what is new', (_what, captured, saves, expected) => {
  const { store, center, codes } = begin()
  store.saveSmartstoreCredential('store-1', 'hana', ' pass ', 'commerce')
  center.saveCenterCredential('naver', 'store-1', captured, 'naver')
  expect(store.getSmartstoreCredential('store-1')).toEqual({ method: 'naver', ...expected })
  expect(codes()).toEqual(saves ? ['CENTER_CREDENTIAL_SAVED'] : [])
})

test('a new password counts for all stores that log in with the same name', () => {
  const { store, center } = begin()
  for (const [storeId, username] of [
    ['store-1', 'hana'],
    ['store-2', 'hana'],
    ['manager', 'dori'],
  ] as const) {
    store.saveTossCredential(storeId, username, 'old')
  }
  center.renewPassword('toss', ['store-1', 'store-2', 'manager', 'none'], typed)
  const passwords = ['store-1', 'store-2', 'manager', 'none'].map(
    (id) => store.getTossCredential(id)?.password,
  )
  expect(passwords).toEqual([' pass ', ' pass ', 'old', undefined])
})

test('with the setting off nothing typed is kept, only how a saved account signs in', () => {
  const { store, setting, center } = begin()
  setting.autoSave = false
  store.saveSmartstoreCredential('store-1', 'hana', 'old')
  center.saveCenterCredential('naver', 'store-1', typed, 'naver')
  center.saveCenterCredential('toss', 'store-2', typed)
  center.stashCenterCredential('toss', 'slot', typed)
  center.saveStashedCenterCredential('toss', 'slot', 'store-2')
  expect(store.getSmartstoreCredential('store-1')).toEqual({
    username: 'hana',
    password: 'old',
    method: 'naver',
  })
  expect(store.getTossCredential('store-2')).toBeUndefined()
})

test.each<[string, number, NaverLoginMethod | undefined, object | undefined]>([
  ['within half an hour', 29, 'naver', { ...kept, method: 'naver' }],
  ['later', 31, 'naver', undefined],
])('a store added %s gets the account of its login, once', async (_when, minutes, method, expected) => {
  const { clock, store, center } = begin()
  center.stashCenterCredential('naver', 'slot', typed, method)
  await clock.advance(minutes * 60_000)
  center.saveStashedCenterCredential('naver', 'slot', 'store-1')
  center.saveStashedCenterCredential('naver', 'slot', 'store-2')
  expect(store.getSmartstoreCredential('store-1')).toEqual(expected)
  expect(store.getSmartstoreCredential('store-2')).toBeUndefined()
})

test('a failure is logged and harms nobody', () => {
  const { center, codes } = begin({ available: false })
  center.saveCenterCredential('st11', 'store-1', typed)
  expect(codes()).toEqual(['CENTER_CREDENTIAL_NO_ENCRYPTION'])
  const broken = begin()
  broken.store.saveTossCredential = () => {
    throw new Error('disk full')
  }
  broken.center.saveCenterCredential('toss', 'store-1', typed)
  expect(broken.codes()).toEqual(['CENTER_CREDENTIAL_SAVE_FAILED'])
})
