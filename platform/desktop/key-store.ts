import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import type { KeyStore, Unsubscribe } from '../shell'
import { Listeners } from '../listeners'
import { DesktopPrograms } from './programs/programs'

const KEY_LENGTH = 32
const FORMAT = 1
const NONCE_LENGTH = 12
const TAG_LENGTH = 16
const HEAD_LENGTH = 1 + NONCE_LENGTH + TAG_LENGTH

/** How long the process that asks may take to start: right after a login the computer is busy. */
const LOAD_LIMIT_MS = 60_000
/** How long connecting to the system's key store may take. */
const CONNECT_LIMIT_MS = 3_000
/** A locked key store asks the person for a password first. */
const ANSWER_LIMIT_MS = 60_000
/** Until it is asked again: each time the system may open its own question for a password. Doubled up to an hour. */
const AGAIN_MS = 60_000
const MOST_AGAIN_MS = 3_600_000

/**
 * Connecting to a secret service that hangs blocks the calling thread for ever. So a separate process does it and is
 * ended when it takes too long. It returns the key over its output, which nobody else can read. On Linux the secret
 * service is named, because the default falls back to kernel memory, which is lost when the computer restarts.
 */
const askForKey = `
const [application, name] = process.argv.slice(1)
const { Entry } = require('node:module').createRequire(application)('@napi-rs/keyring')
console.log('loaded')
const entry = new Entry(name, 'data key', { linux: { store: 'secret-service' } })
console.log('connected')
let key = entry.getSecret()
if (!key) {
  entry.setSecret(require('node:crypto').randomBytes(${KEY_LENGTH}))
  key = entry.getSecret()
}
console.log(Buffer.from(key).toString('base64'))
`

/**
 * Encrypts texts with a key from the system's key store. Without one `available` returns false, and nothing can be
 * encrypted.
 */
export class DesktopKeyStore implements KeyStore {
  readonly ready: Promise<void>
  readonly #found = new Listeners()
  #key: Uint8Array | undefined

  constructor(options: {
    internalName: string
    storeKey?: Uint8Array
    /** Asks the program that started us, where that one keeps the key. */
    hostKey?: () => Promise<Uint8Array | undefined>
  }) {
    if (options.storeKey) {
      if (options.storeKey.length !== KEY_LENGTH) throw new Error(`A store key has ${KEY_LENGTH} bytes`)
      this.#key = options.storeKey
      this.ready = Promise.resolve()
    } else {
      const { hostKey = () => systemKey(options.internalName) } = options
      this.ready = this.#ask(hostKey, AGAIN_MS)
    }
  }

  available(): boolean {
    return this.#key !== undefined
  }

  onFound(listener: () => void): Unsubscribe {
    return this.#found.add(listener)
  }

  encrypt(text: string): Uint8Array {
    const nonce = randomBytes(NONCE_LENGTH)
    const cipher = createCipheriv('aes-256-gcm', this.#presentKey(), nonce)
    const content = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
    return Buffer.concat([Uint8Array.of(FORMAT), nonce, cipher.getAuthTag(), content])
  }

  decrypt(bytes: Uint8Array): string {
    const key = this.#presentKey()
    if (bytes.length < HEAD_LENGTH || bytes[0] !== FORMAT) throw new Error('Not an encrypted text')
    const nonce = bytes.subarray(1, 1 + NONCE_LENGTH)
    const decipher = createDecipheriv('aes-256-gcm', key, nonce, { authTagLength: TAG_LENGTH })
    decipher.setAuthTag(bytes.subarray(1 + NONCE_LENGTH, HEAD_LENGTH))
    return Buffer.concat([decipher.update(bytes.subarray(HEAD_LENGTH)), decipher.final()]).toString('utf8')
  }

  async #ask(ask: () => Promise<Uint8Array | undefined>, pause: number): Promise<void> {
    const key = await ask()
    if (key?.length === KEY_LENGTH) {
      this.#key = key
      return
    }
    const again = async () => {
      await this.#ask(ask, Math.min(pause * 2, MOST_AGAIN_MS))
      if (this.#key) this.#found.call()
    }
    setTimeout(() => void again(), pause).unref()
  }

  #presentKey(): Uint8Array {
    if (!this.#key) throw new Error('This system has no key store')
    return this.#key
  }
}

async function systemKey(name: string): Promise<Uint8Array | undefined> {
  const said: string[] = []
  const asker = new DesktopPrograms().start(process.execPath, ['-e', askForKey, import.meta.url, name], {
    onLine(line) {
      said.push(line)
      clearTimeout(limit)
      limit = setTimeout(giveUp, said.includes('connected') ? ANSWER_LIMIT_MS : CONNECT_LIMIT_MS)
    },
  })
  const giveUp = () => asker.end()
  let limit = setTimeout(giveUp, LOAD_LIMIT_MS)
  const { code } = await asker.ended
  clearTimeout(limit)
  return code === 0 ? Buffer.from(said[2] ?? '', 'base64') : undefined
}
