import { createHash, randomBytes } from 'node:crypto'
import { mkdirSync, readdirSync, realpathSync, renameSync, rmSync } from 'node:fs'
import { connect, createServer, type Server, type Socket } from 'node:net'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'

/** A later launch learns within a second that another instance runs, even when that one is too busy to answer. */
const ANSWER_MS = 700
/** How long a launch waits for an instance that is about to end. */
const ENDING_MS = 15_000
/** What a socket address can hold on every system. */
const ADDRESS_BYTES = 100

/**
 * Makes one process the owner of a data folder, and lets later launches tell it so.
 *
 * The owner is whoever listens: the system ends that with the process, so nothing that a killed process or a renamed
 * machine left behind can block a start.
 */
export class InstanceLock {
  #server: Server | undefined
  #ending = false

  constructor(private readonly folder: string) {}

  /** False when another process owns the folder; that one has then been told. */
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

  /** From now on a later launch waits for the end of this process, instead of leaving the person without a window. */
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
        // The open connection ends with this process: that is what the other one waits for.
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
  /** Removes what this holder left; called only when nobody listens there any more. */
  forget(): void
}

interface Claim {
  attempt(server: Server): Promise<boolean>
  holders(): Holder[]
  withdraw(): void
}

/**
 * Linux and macOS: a folder `instance` with one socket in it. Each contender listens first, in a folder of its own, and
 * then renames that folder. The system lets a folder replace an empty one only, so exactly one contender gets through,
 * and whoever finds a socket there finds it answered as long as its process lives.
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
      // Every socket has a name of its own, so this never hits one that took the place in the meantime.
      forget: () => rmSync(join(this.#place, name), { recursive: true, force: true }),
    }))
  }

  withdraw() {
    rmSync(this.#own, { recursive: true, force: true })
  }
}

/** Windows: a named pipe, which only one process can open for listening and which ends with it. */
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

/** Node binds and connects within the call, so the working folder is another one for just that moment. */
function atShortAddress<T>(folder: string, name: string, use: (path: string) => T): T {
  const path = join(folder, name)
  if (Buffer.byteLength(path) <= ADDRESS_BYTES) return use(path)
  const before = process.cwd()
  process.chdir(folder)
  try {
    // A bare name of digits would be taken for a port.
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

/** Says "show yourself" to whoever listens. `again`: it ended while we spoke. */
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
      // A full queue or a refused right means that somebody is there.
      else finish(['EAGAIN', 'EBUSY', 'EACCES', 'EPERM'].includes(codeOf(error)) ? 'running' : 'gone')
    })
    socket.on('close', () => finish('again'))
  })
}

const codeOf = (error: unknown) => (error instanceof Error && 'code' in error ? String(error.code) : '')
