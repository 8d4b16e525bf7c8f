import { isRecord } from '../base/checks'
import { readPerStore } from '../stores/per-store'
import type { PerStore } from './settings-record'

/** How a saved SmartStore account signs in: on the commerce form itself, or with its Naver ID. */
export type NaverLoginMethod = 'commerce' | 'naver'

export interface CenterCredential {
  username: string
  password: string
}

/** As a person typed it into a login window, not trimmed yet. */
export type CapturedCredential = CenterCredential

export interface SmartstoreCredential extends CenterCredential {
  method?: NaverLoginMethod
}

/** The saved accounts. */
export interface CredentialsDocument {
  kovela?: { email: string; password: string }
  smartstore?: PerStore<SmartstoreCredential>
  toss?: PerStore<CenterCredential>
  st11?: PerStore<CenterCredential>
}

export const isNaverLoginMethod = (value: unknown): value is NaverLoginMethod =>
  value === 'commerce' || value === 'naver'

/**
 * The entry to save for a SmartStore login. Without `method` the same account keeps its method; an invalid one
 * removes it.
 */
export function resolveSmartstoreCredential(
  existing: SmartstoreCredential | undefined,
  username: string,
  password: string,
  method?: unknown,
): SmartstoreCredential {
  const credential = { username: username.trim(), password }
  const kept =
    method === undefined && existing?.username.trim() === credential.username ? existing.method : method
  return isNaverLoginMethod(kept) ? { ...credential, method: kept } : credential
}

/** The account to save after a login window; undefined when saving is off or nothing has changed. */
export function credentialToSave(
  enabled: boolean,
  captured: CapturedCredential | undefined,
  saved?: CenterCredential,
): CenterCredential | undefined {
  if (!enabled || captured === undefined) return undefined
  const username = captured.username.trim()
  const { password } = captured
  if (username === '' || password.trim() === '') return undefined
  if (saved?.username.trim() === username && saved.password === password) return undefined
  return { username, password }
}

/**
 * The valid part of a decrypted document. An invalid section makes all of it invalid, except `st11`, which is left
 * out.
 */
export function validateCredentialsDocument(value: unknown): CredentialsDocument {
  if (!isRecord(value)) return {}
  const kovela = section(value.kovela, readAccount)
  const smartstore = section(value.smartstore, (logins) => readLogins(logins, readSmartstoreLogin))
  const toss = section(value.toss, (logins) => readLogins(logins, readLogin))
  const st11 = section(value.st11, (logins) => readLogins(logins, readLogin))
  if (kovela === 'damaged' || smartstore === 'damaged' || toss === 'damaged') return {}
  return {
    ...(kovela && { kovela }),
    ...(smartstore && { smartstore }),
    ...(toss && { toss }),
    ...(st11 && st11 !== 'damaged' && { st11 }),
  }
}

function section<Section>(value: unknown, read: (value: unknown) => Section | undefined) {
  return value === undefined || value === null ? undefined : (read(value) ?? 'damaged')
}

function readAccount(value: unknown) {
  if (!isRecord(value)) return undefined
  const { email, password } = value
  return typeof email === 'string' && typeof password === 'string' ? { email, password } : undefined
}

function readLogin(value: unknown): CenterCredential | undefined {
  if (!isRecord(value)) return undefined
  const { username, password } = value
  return typeof username === 'string' && typeof password === 'string' ? { username, password } : undefined
}

function readSmartstoreLogin(value: unknown): SmartstoreCredential | undefined {
  const login = readLogin(value)
  const method = isRecord(value) ? value.method : undefined
  return login && isNaverLoginMethod(method) ? { ...login, method } : login
}

/** Undefined if any entry is invalid. */
function readLogins<Login>(
  value: unknown,
  read: (entry: unknown) => Login | undefined,
): PerStore<Login> | undefined {
  if (!isRecord(value)) return undefined
  const logins = readPerStore(value, read)
  return Object.keys(logins).length === Object.keys(value).length ? logins : undefined
}
