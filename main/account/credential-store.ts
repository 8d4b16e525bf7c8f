import type { KeyStore } from '../../platform/shell'
import {
  type CenterCredential,
  type CredentialsDocument,
  type NaverLoginMethod,
  type SmartstoreCredential,
  isNaverLoginMethod,
  resolveSmartstoreCredential,
  validateCredentialsDocument,
} from '../../shared/account/center-credential'
import { entryOf } from '../../shared/stores/per-store'
import type { PerStore } from '../../shared/account/settings-record'
import type { SavedAccount } from '../../shared/account/user'
import { CodedError } from '../base/errors'
import { SecretUnreadError, SecureFile } from './secure-file'

const MESSAGES = {
  INVALID_CREDENTIAL: '아이디와 비밀번호를 모두 입력해 주세요.',
  ENCRYPTION_UNAVAILABLE: '안전한 암호화를 사용할 수 없어 계정을 저장할 수 없습니다.',
  CREDENTIAL_WRITE_FAILED: '계정 저장본을 변경하지 못했습니다.',
}

export class CredentialStoreError extends CodedError {
  override readonly publicCode = true

  constructor(code: keyof typeof MESSAGES, cause?: unknown) {
    super(code, MESSAGES[code], { cause })
  }
}

interface CredentialStoreDeps {
  file: string
  keyStore: KeyStore
  now: () => number
}

/**
 * The saved accounts: the one at our backend and the seller-center login of each store. The file is read at each call,
 * so that no password stays in memory.
 */
export class CredentialStore {
  readonly #keyStore: KeyStore
  readonly #file: SecureFile

  constructor(deps: CredentialStoreDeps) {
    this.#keyStore = deps.keyStore
    this.#file = new SecureFile(deps)
  }

  /** Throws a `SecretUnreadError` when nobody can tell now whether there is one. */
  getKovelaCredential(): SavedAccount | undefined {
    if (!this.#keyStore.available()) return undefined
    const reading = this.#file.read()
    if (reading.state === 'unreadable') throw new SecretUnreadError()
    return reading.state === 'read' ? documentIn(reading.content).kovela : undefined
  }

  saveKovelaCredential(email: string, password: string) {
    this.#change((document) => ({ ...document, kovela: { email, password } }))
  }

  clearKovelaCredential() {
    this.#change(({ kovela: _forgotten, ...document }) => document)
  }

  getSmartstoreCredential(storeId: string): SmartstoreCredential | undefined {
    return entryOf(this.#load().smartstore, storeId)
  }

  saveSmartstoreCredential(storeId: string, username: string, password: string, method?: NaverLoginMethod) {
    requireBoth(username, password)
    this.#change(({ smartstore, ...document }) => {
      const existing = entryOf(smartstore, storeId)
      const login = resolveSmartstoreCredential(existing, username, password, method)
      return { ...document, smartstore: { ...smartstore, [storeId]: login } }
    })
  }

  /** Changes how a saved account signs in; without a saved account there is nothing to change. */
  saveSmartstoreLoginMethod(storeId: string, method: NaverLoginMethod) {
    const existing = this.getSmartstoreCredential(storeId)
    if (!isNaverLoginMethod(method) || existing === undefined || existing.method === method) return
    this.saveSmartstoreCredential(storeId, existing.username, existing.password, method)
  }

  clearSmartstoreCredential(storeId: string) {
    this.#change((document) => ({ ...document, smartstore: without(document.smartstore, storeId) }))
  }

  getTossCredential(storeId: string): CenterCredential | undefined {
    return entryOf(this.#load().toss, storeId)
  }

  saveTossCredential(storeId: string, username: string, password: string) {
    this.#saveLogin('toss', storeId, username, password)
  }

  clearTossCredential(storeId: string) {
    this.#change((document) => ({ ...document, toss: without(document.toss, storeId) }))
  }

  getSt11Credential(storeId: string): CenterCredential | undefined {
    return entryOf(this.#load().st11, storeId)
  }

  saveSt11Credential(storeId: string, username: string, password: string) {
    this.#saveLogin('st11', storeId, username, password)
  }

  clearSt11Credential(storeId: string) {
    this.#change((document) => ({ ...document, st11: without(document.st11, storeId) }))
  }

  #saveLogin(section: 'toss' | 'st11', storeId: string, username: string, password: string) {
    requireBoth(username, password)
    const login = { username: username.trim(), password }
    this.#change((document) => ({ ...document, [section]: { ...document[section], [storeId]: login } }))
  }

  #load(): CredentialsDocument {
    if (!this.#keyStore.available()) return {}
    const reading = this.#file.read()
    return reading.state === 'read' ? documentIn(reading.content) : {}
  }

  #change(change: (document: CredentialsDocument) => CredentialsDocument) {
    if (!this.#keyStore.available()) throw new CredentialStoreError('ENCRYPTION_UNAVAILABLE')
    try {
      this.#file.replace((present) => JSON.stringify(change(documentIn(present))))
    } catch (error) {
      throw new CredentialStoreError('CREDENTIAL_WRITE_FAILED', error)
    }
  }
}

function documentIn(text: string | undefined): CredentialsDocument {
  try {
    return text === undefined ? {} : validateCredentialsDocument(JSON.parse(text))
  } catch {
    return {}
  }
}

/** Checked here, because they come from the page. */
function requireBoth(...texts: unknown[]) {
  if (texts.some((text) => typeof text !== 'string' || text.trim() === '')) {
    throw new CredentialStoreError('INVALID_CREDENTIAL')
  }
}

const without = <Login>(logins: PerStore<Login> | undefined, storeId: string) =>
  logins && Object.fromEntries(Object.entries(logins).filter(([id]) => id !== storeId))
