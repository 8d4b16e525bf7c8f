import type { KeyStore } from '../../platform/shell'
import { SecretUnreadError, SecureFile } from './secure-file'

interface AuthTokenDeps {
  file: string
  keyStore: KeyStore
  now: () => number
}

/** The token of the backend session. Without a key store it is kept in memory only. */
export class AuthToken {
  /** Resolves when it is known whether there is a key store, and with it a saved token. */
  readonly ready: Promise<void>
  readonly #keyStore: KeyStore
  readonly #file: SecureFile
  #token: { value: string | undefined } | undefined
  #isUnread = false
  #warned = false

  constructor(deps: AuthTokenDeps) {
    this.ready = deps.keyStore.ready
    this.#keyStore = deps.keyStore
    this.#file = new SecureFile(deps)
    deps.keyStore.onFound(() => {
      if (this.#token?.value !== undefined) this.saveToken(this.#token.value)
    })
  }

  loadToken(): string | undefined {
    // The key store may open later.
    if (this.#token === undefined && !this.#canEncrypt()) return undefined
    this.#token ??= { value: this.#read() }
    return this.#token.value
  }

  /** The same for the start of a session. Throws a `SecretUnreadError` when nobody can tell now whether there is one. */
  findToken(): string | undefined {
    // Only here: each try may take a moment in which everything stands still.
    if (this.#isUnread) this.#token = undefined
    const found = this.loadToken()
    if (this.#isUnread) throw new SecretUnreadError()
    return found
  }

  /** The token is used from now on, even if it could not be saved. */
  saveToken(value: string) {
    this.#token = { value }
    this.#isUnread = false
    try {
      if (this.#canEncrypt()) this.#file.replace(() => value)
      // It may be of somebody else who was here before.
      else this.forgetToken()
    } catch (error) {
      this.forgetToken()
      console.warn('로그인 토큰을 저장하지 못했습니다. 앱을 끄면 다시 로그인해야 합니다.', error)
    }
  }

  deleteToken() {
    this.#token = { value: undefined }
    this.#isUnread = false
    this.forgetToken()
  }

  /** Deletes the file, so that the next start finds no token. This run keeps using it. */
  forgetToken() {
    try {
      this.#file.remove()
    } catch (error) {
      console.warn('저장된 로그인 토큰을 지우지 못했습니다.', error)
    }
  }

  #read(): string | undefined {
    const reading = this.#file.read()
    this.#isUnread = reading.state === 'unreadable'
    if (reading.state === 'read') return reading.content
    if (reading.state !== 'absent') {
      console.warn('저장된 로그인 토큰을 읽지 못했습니다. 다시 로그인해 주세요.')
    }
    return undefined
  }

  #canEncrypt(): boolean {
    const available = this.#keyStore.available()
    if (!available && !this.#warned) {
      this.#warned = true
      console.warn('안전한 토큰 암호화를 사용할 수 없어 로그인은 메모리에만 유지됩니다.')
    }
    return available
  }
}
