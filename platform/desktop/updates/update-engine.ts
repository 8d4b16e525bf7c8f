import { createHash } from 'node:crypto'
import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { join } from 'node:path'
import type { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { Listeners } from '../../listeners'
import type { Unsubscribe } from '../../shell'
import { startForGood } from '../programs/process'
import { feedTarget, isNewer, readRelease, type Release } from './feed'
import type { Installer, InstallForm } from './installer'

export type UpdateEvent =
  | { kind: 'available'; version: string }
  /** This is the latest version. */
  | { kind: 'none' }
  | { kind: 'progress'; percent: number }
  | { kind: 'downloaded'; version: string }
  | { kind: 'error'; error: unknown }

interface UpdateEngineOptions {
  /** Keeps the downloaded package. */
  folder: string
  /** The running version. */
  version: string
  /** The address of the release feed's folder, with a slash at its end. */
  feed: string
  /** See `readRelease`. */
  publicKeys: readonly string[]
  /** Requests an address. Rejects unless the status is 200. */
  open: (url: string, signal: AbortSignal) => Promise<Readable>
  installer: () => Installer
  quit: () => void
}

/** A feed that does not answer must not stop all later checks. */
const CHECK_LIMIT_MS = 60_000
/** How long a download may bring nothing. */
const STALL_LIMIT_MS = 120_000
const MAX_FEED_BYTES = 10_000
/** Each look at the feed would load the whole package again, and on many computers. */
const DAMAGED_REST_MS = 6 * 3_600_000

/**
 * Finds new versions, downloads them and replaces this copy when the process ends. A package is installed only when one
 * of our keys has signed it, its hash is right, and its version is above the running one.
 */
export class UpdateEngine {
  readonly #events = new Listeners<[UpdateEvent]>()
  #downloaded: { release: Release; path: string; feed: string } | undefined
  /** The last package that did not arrive as it should, and until when it is left alone. */
  #damaged: { sha512: string; until: number } | undefined
  #form: InstallForm = 'at-quit'

  constructor(private readonly options: UpdateEngineOptions) {
    process.once('exit', this.#installAtExit)
  }

  on(listener: (event: UpdateEvent) => void): Unsubscribe {
    return this.#events.add(listener)
  }

  /** Whether a downloaded version can be installed while nobody is at the computer. */
  unattended(): boolean {
    return this.options.installer().unattended
  }

  /** Resolves when an event has told the outcome; rejects when it is an error. A download then goes on by itself. */
  async check(): Promise<void> {
    const { version, publicKeys, installer } = this.options
    try {
      installer()
      const feed = await this.#readFeed()
      const release = readRelease(feed, publicKeys)
      if (!isNewer(release.version, version)) {
        // What was installed from there is not needed any more.
        rmSync(this.options.folder, { recursive: true, force: true })
        this.#events.call({ kind: 'none' })
        return
      }
      const { sha512, until } = this.#damaged ?? {}
      if (sha512 === release.sha512 && until !== undefined && performance.now() < until)
        throw new DamagedError()
      this.#events.call({ kind: 'available', version: release.version })
      void this.#download(release, feed)
    } catch (error) {
      this.#events.call({ kind: 'error', error })
      throw error
    }
  }

  /** Quits and installs. When the quit is cancelled, the next one that succeeds installs in this form. */
  quitAndInstall(form: Exclude<InstallForm, 'at-quit'>): void {
    // Days may have passed since the download.
    if (!this.#isWhole()) {
      this.#downloaded = undefined
      this.#events.call({ kind: 'error', error: new Error('The downloaded package has changed') })
      return
    }
    this.#form = form
    this.options.quit()
  }

  /** Forgets everything; nothing is installed at the end of the process. */
  stop() {
    process.off('exit', this.#installAtExit)
  }

  async #readFeed(): Promise<string> {
    const signal = AbortSignal.timeout(CHECK_LIMIT_MS)
    const body = await this.options.open(`${this.options.feed}${feedTarget}.json`, signal)
    signal.addEventListener('abort', () => body.destroy(new Error('The release feed did not end')))
    let text = ''
    for await (const part of body.setEncoding('utf8')) {
      text += part
      if (text.length > MAX_FEED_BYTES) throw new Error('The release feed is too long')
    }
    return text
  }

  async #download(release: Release, feed: string) {
    const { folder } = this.options
    const path = join(folder, release.file)
    try {
      mkdirSync(folder, { recursive: true })
      for (const name of readdirSync(folder)) {
        if (name !== release.file) rmSync(join(folder, name), { recursive: true, force: true })
      }
      // It was there before the last end of the application.
      if (hashOf(path) !== release.sha512) await this.#fetch(release, path)
      this.#downloaded = { release, path, feed }
      this.#events.call({ kind: 'downloaded', version: release.version })
    } catch (error) {
      if (error instanceof DamagedError) {
        this.#damaged = { sha512: release.sha512, until: performance.now() + DAMAGED_REST_MS }
      }
      rmSync(path, { force: true })
      this.#events.call({ kind: 'error', error })
    }
  }

  async #fetch({ file, size, sha512 }: Release, path: string) {
    const stop = new AbortController()
    const giveUp = () => stop.abort(new Error('The download brought nothing for too long'))
    let timer = setTimeout(giveUp, STALL_LIMIT_MS)
    const hash = createHash('sha512')
    const events = this.#events
    const part = `${path}.part`
    const written = await open(part, 'w')
    try {
      await pipeline(
        await this.options.open(this.options.feed + file, stop.signal),
        async function* check(source: AsyncIterable<Buffer>) {
          let [received, percent] = [0, 0]
          for await (const bytes of source) {
            clearTimeout(timer)
            timer = setTimeout(giveUp, STALL_LIMIT_MS)
            received += bytes.length
            if (received > size) throw new DamagedError()
            hash.update(bytes)
            yield bytes
            const now = Math.floor((received / size) * 100)
            if (now > percent) events.call({ kind: 'progress', percent: now })
            percent = now
          }
        },
        written.createWriteStream(),
        { signal: stop.signal },
      )
      if (hash.digest('hex') !== sha512) throw new DamagedError()
      await written.close().catch(() => {})
      renameSync(part, path)
    } finally {
      clearTimeout(timer)
      // Windows deletes no open file.
      await written.close().catch(() => {})
      rmSync(part, { force: true })
    }
  }

  #isWhole(): boolean {
    const { release, path } = this.#downloaded ?? {}
    return release !== undefined && path !== undefined && hashOf(path) === release.sha512
  }

  /** The installer waits for our end, which comes right after this. */
  readonly #installAtExit = () => {
    const downloaded = this.#downloaded
    if (downloaded === undefined || !this.#isWhole()) return
    const installer = this.options.installer()
    // A password question after the person has quit would only be closed.
    if (this.#form === 'at-quit' && !installer.unattended) return
    const { path, feed } = downloaded
    const [program, args] = installer.command({ path, feed, form: this.#form, pid: process.pid })
    startForGood(program, args, { folder: this.options.folder })
  }
}

class DamagedError extends Error {
  constructor() {
    super('The package is damaged')
  }
}

/** Undefined when the file cannot be read. Synchronous, because it is also asked in the last moment of the process. */
function hashOf(path: string): string | undefined {
  try {
    return createHash('sha512').update(readFileSync(path)).digest('hex')
  } catch {
    return undefined
  }
}
