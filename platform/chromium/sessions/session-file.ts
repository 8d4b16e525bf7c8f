import { mkdir, open, readFile, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import type { KeyStore } from '../../shell'
import { isJarCookie, type JarCookie } from './cookie-record'

/** What a session keeps between runs. */
export interface SavedSession {
  cookies: JarCookie[]
  /** The local storage of each kept origin, as pairs of key and value. */
  storage: [origin: string, items: [key: string, value: string][]][]
}

// Windows reserves these names for devices, whatever extension follows.
const deviceName = /^(con|prn|aux|nul|com\d|lpt\d)(\.|$)/i

/** Returns the folder of a partition. Refuses a name that could lead to any place but a folder of its own. */
export function partitionFolder(dataFolder: string, partition: string): string {
  const name = /^persist:([a-z0-9][a-z0-9._-]{0,127})$/i.exec(partition)?.[1]
  if (name === undefined || name.endsWith('.') || deviceName.test(name)) {
    throw new Error(`Not a name for a persistent session: ${JSON.stringify(partition)}`)
  }
  return join(dataFolder, 'Partitions', name)
}

/**
 * The encrypted file of a session. Its operations run one after the other, so that `remove` also removes what was
 * just being written. Without a key store nothing is read or written, and the file of an earlier run stays as it is.
 */
export class SessionFile {
  #last: Promise<unknown> = Promise.resolve()
  /** The key store has opened too late: what the session holds lacks what this file has. */
  #isUnread = false

  constructor(
    private readonly folder: string,
    private readonly keyStore: KeyStore,
  ) {}

  /** A damaged file is moved aside. Rejects when the file cannot be read now. */
  read(): Promise<SavedSession | undefined> {
    return this.#inTurn(async () => {
      await this.keyStore.ready
      this.#isUnread = !this.keyStore.available()
      if (this.#isUnread) return undefined
      const bytes = await readFile(this.#path()).catch((error: NodeJS.ErrnoException) => {
        if (error.code === 'ENOENT') return undefined
        throw error
      })
      if (bytes === undefined) return undefined
      try {
        return parseSavedSession(this.keyStore.decrypt(bytes))
      } catch {
        await rename(this.#path(), `${this.#path()}.corrupt-${Date.now()}`)
        return undefined
      }
    })
  }

  /** `content` is called when its turn to be written comes. */
  write(content: () => SavedSession): Promise<void> {
    return this.#inTurn(async () => {
      if (!this.keyStore.available() || this.#isUnread) return
      const bytes = this.keyStore.encrypt(JSON.stringify(content()))
      const temporary = `${this.#path()}.tmp`
      await mkdir(this.folder, { recursive: true, mode: 0o700 })
      const file = await open(temporary, 'w', 0o600)
      try {
        await file.writeFile(bytes)
        await file.sync()
      } finally {
        await file.close()
      }
      await replace(temporary, this.#path())
    })
  }

  /** Removes the session's whole folder. */
  remove(): Promise<void> {
    return this.#inTurn(async () => {
      await rm(this.folder, { recursive: true, force: true, maxRetries: 5 })
      this.#isUnread = false
    })
  }

  #path(): string {
    return join(this.folder, 'session.jar')
  }

  #inTurn<T>(task: () => Promise<T>): Promise<T> {
    const turn = this.#last.then(task, task)
    this.#last = turn
    return turn
  }
}

const heldCodes = new Set<unknown>(['EPERM', 'EACCES', 'EBUSY'])

/** On Windows a virus scanner may lock the old file for a moment. */
async function replace(from: string, to: string): Promise<void> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await rename(from, to)
    } catch (error) {
      const held = error instanceof Error && 'code' in error && heldCodes.has(error.code)
      if (!held || attempt === 5) throw error
      await delay(attempt * 50)
    }
  }
}

function parseSavedSession(text: string): SavedSession {
  const saved: unknown = JSON.parse(text)
  if (
    typeof saved === 'object' &&
    saved !== null &&
    'cookies' in saved &&
    'storage' in saved &&
    isListOf(saved.cookies, isJarCookie) &&
    isListOf(saved.storage, isStorage)
  ) {
    return { cookies: saved.cookies, storage: saved.storage }
  }
  throw new Error('Not a saved session')
}

function isListOf<T>(list: unknown, isItem: (item: unknown) => item is T): list is T[] {
  return Array.isArray(list) && list.every(isItem)
}

function isPair(item: unknown): item is [string, string] {
  return Array.isArray(item) && item.length === 2 && item.every((part) => typeof part === 'string')
}

function isStorage(item: unknown): item is SavedSession['storage'][number] {
  return Array.isArray(item) && item.length === 2 && typeof item[0] === 'string' && isListOf(item[1], isPair)
}
