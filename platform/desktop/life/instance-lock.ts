import { createHash, randomBytes } from 'node:crypto'
import { mkdirSync, readdirSync, realpathSync, renameSync, rmSync } from 'node:fs'
import { connect, createServer, type Server, type Socket } from 'node:net'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'

/** A later launch learns within a second that another instance runs, even if that one is too busy to answer. */
const ANSWER_MS = 700
/** How long a launch waits for an instance that is ending. */
const ENDING_MS = 15_000
/** The longest socket address that every system accepts. */
const ADDRESS_BYTES = 100

/**
 * Makes one process the owner of a data folder, and lets later launches notify it. The owner is the process that
 * listens on the folder's socket. The system closes the socket with the process, so nothing that a killed process or
 * a renamed computer left behind can block a start.
 */
export class InstanceLock {
  #server: Server | undefined
  #ending = false

  constructor(private readonly folder: string) {}

  /** Returns false when another process owns the folder. That process has been notified then. */
  async take(onLaterLaunch: () => void): Promise<boolean> {
    if (this.#server) return true
    mkdirSync(this.folder, { recursive: true })
    const server = createServer((socket) => this.#answer(socket, onLaterLaunch))
    const claim = process.platform === 'win32' ? new PipeClaim(this.folder) : new SocketClaim(this.folder)
    const end = performance.now() + ENDING_MS
    try {
      while (!(await claim.attempt(server))) {
        if (performance.now() > end) return false
        for (const holder of claim.holders()) {
          const answer = await tell(holder.connect, end - performance.now())
          if (answer === 'running') return false
          if (answer === 'gone') holder.forget()
        }
        await wait(5)
      }
      this.#server = server
      return true
    } finally {
      if (!this.#server) {
        server.close()
        claim.withdraw()
      }
    }
  }

  /**
   * From now on a later launch waits until this process has ended, and then starts. Otherwise it would end too, and
   * the person would have no window.
   */
  ending(sure = true): void {
    this.#ending = sure
  }

  release(): void {
    this.#server?.close()
    this.#server = undefined
  }

  #answer(socket: Socket, onLaterLaunch: () => void) {
    socket.on('error', () => socket.destroy())
    socket.once('data', () => {
      if (this.#ending) {
        // The connection stays open until this process ends, which is what the other process waits for.
        socket.write('ending')
        return
      }
      socket.end('running')
      onLaterLaunch()
    })
  }
}

interface Holder {
  connect(): Socket
  /** Removes what this holder left. Called only when nobody listens there any more. */
  forget(): void
}

interface Claim {
  attempt(server: Server): Promise<boolean>
  holders(): Holder[]
  withdraw(): void
}

/**
 * Linux and macOS: a folder `instance` with one socket in it. Each process first listens on a socket in a folder of
 * its own, and then renames that folder to `instance`. The system only replaces an empty folder, so exactly one
 * process succeeds, and the socket found there is answered as long as its process lives.
 */
class SocketClaim implements Claim {
  readonly #id = randomBytes(4).toString('hex')
  readonly #own: string
  readonly #place: string

  constructor(folder: string) {
    this.#own = join(folder, `instance.${this.#id}`)
    this.#place = join(folder, 'instance')
  }

  async attempt(server: Server) {
    if (!server.listening) {
      mkdirSync(this.#own, { mode: 0o700 })
      await listen(server, () => atShortAddress(this.#own, this.#id, (path) => server.listen(path)))
    }
    try {
      renameSync(this.#own, this.#place)
      return true
    } catch (error) {
      if (['ENOTEMPTY', 'EEXIST'].includes(codeOf(error))) return false
      throw error
    }
  }

  holders() {
    return readdirSync(this.#place).map((name) => ({
      connect: () => atShortAddress(this.#place, name, (path) => connect(path)),
      // Every socket has its own name, so this never removes the one of a process that has just taken over.
      forget: () => rmSync(join(this.#place, name), { recursive: true, force: true }),
    }))
  }

  withdraw() {
    rmSync(this.#own, { recursive: true, force: true })
  }
}

/** Windows: a named pipe. Only one process can listen on it, and it is closed with that process. */
class PipeClaim implements Claim {
  readonly #address: string

  constructor(folder: string) {
    const place = realpathSync.native(folder).toLowerCase()
    this.#address = `\\\\.\\pipe\\instance-${createHash('sha256').update(place).digest('hex')}`
  }

  async attempt(server: Server) {
    try {
      await listen(server, () => server.listen(this.#address))
      return true
    } catch (error) {
      if (['EADDRINUSE', 'EACCES'].includes(codeOf(error))) return false
      throw error
    }
  }

  holders() {
    return [{ connect: () => connect(this.#address), forget: () => {} }]
  }

  withdraw() {}
}

/**
 * Changes the working folder while the socket is opened, when the full path would be too long for a socket address.
 */
function atShortAddress<T>(folder: string, name: string, use: (path: string) => T): T {
  const path = join(folder, name)
  if (Buffer.byteLength(path) <= ADDRESS_BYTES) return use(path)
  const before = process.cwd()
  process.chdir(folder)
  try {
    // A name of digits only would be taken for a port.
    return use(`./${name}`)
  } finally {
    process.chdir(before)
  }
}

function listen(server: Server, start: () => void): Promise<void> {
  return new Promise((resolve, reject) => {
    server.once('error', reject)
    server.once('listening', () => {
      server.off('error', reject)
      resolve()
    })
    start()
  })
}

/** Tells the listening process to show its window. Returns `again` when that process ended meanwhile. */
function tell(open: () => Socket, patienceMs: number): Promise<'running' | 'gone' | 'again'> {
  return new Promise((resolve) => {
    const socket = open()
    let connected = false
    const finish = (answer: 'running' | 'gone' | 'again') => {
      clearTimeout(timer)
      socket.destroy()
      resolve(answer)
    }
    let timer = setTimeout(() => finish('running'), ANSWER_MS)
    socket.on('connect', () => {
      connected = true
      socket.write('show')
    })
    socket.on('data', (text) => {
      clearTimeout(timer)
      if (text.toString() === 'ending') timer = setTimeout(() => finish('running'), Math.max(0, patienceMs))
      else finish('running')
    })
    socket.on('error', (error) => {
      if (connected) finish('again')
      // A full queue or a missing right means that a process listens.
      else finish(['EAGAIN', 'EBUSY', 'EACCES', 'EPERM'].includes(codeOf(error)) ? 'running' : 'gone')
    })
    socket.on('close', () => finish('again'))
  })
}

const codeOf = (error: unknown) => (error instanceof Error && 'code' in error ? String(error.code) : '')
