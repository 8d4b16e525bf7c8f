import { type ChildProcess, spawn } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { createInterface } from 'node:readline'
import type { Duplex, Writable } from 'node:stream'
import type { RemoteCommands } from '../main/app/development/remote-control'
import { installAgents } from '../stand-ins/agents/install'
import type { FakeServerAddress } from '../stand-ins/server'
import { reportDeath } from '../platform/chromium/test-process'
import { PATIENCE_MS } from './until'

/*
 * Starts the built application as its own process and controls it from outside: for the demo, the tests in tests/ and
 * the bench.
 */

export interface LaunchOptions {
  dataFolder: string
  standIns?: FakeServerAddress
  /** Encrypts the secrets in the data folder. A restart on the same folder can only read them with the same key. */
  storeKey?: Uint8Array
  arguments?: readonly string[]
  /** The built `main.js`; by default the one beside this program. */
  program?: string
  environment?: Record<string, string>
  /** File descriptor for its output; by default this program's own output. */
  output?: number
}

type Command = keyof RemoteCommands
type Options<Name extends Command> = Parameters<RemoteCommands[Name]>
type Answer<Name extends Command> = Awaited<ReturnType<RemoteCommands[Name]>>

interface Waiting {
  resolve(value: unknown): void
  reject(error: Error): void
}

/** An order action reads its outcome back from the center, which may take a minute. */
const SCRIPT_LIMIT_MS = 1.5 * PATIENCE_MS

/** Longer than the wait within a command, whose own error says more. */
const ANSWER_MS = 2 * PATIENCE_MS

let agents: ReturnType<typeof installAgents> | undefined

/** Play the assistants that a seller has installed. Otherwise those of whoever runs this would be found. */
function agentsBeside(program: string) {
  const folder = dirname(program)
  agents ??= installAgents(join(folder, `agents-${process.pid}`), join(folder, 'agents.js'))
  return agents
}

type Line = { id: number; ok: boolean; value: unknown; message: string } | { event: string }

/** Undefined for half a line, which the application leaves when it is killed. */
function lineIn(text: string): Line | undefined {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

export class Application {
  readonly #process: ChildProcess
  readonly #pipe: Duplex
  readonly #waiting = new Map<number, Waiting>()
  readonly #events = new Map<string, (() => void)[]>()
  readonly #received = new Set<string>()
  readonly ended: Promise<number | null>
  readonly dataFolder: string
  #lastId = 0
  #isBrowserKilled = false
  #gone: Error | undefined

  constructor({
    dataFolder,
    standIns,
    storeKey = randomBytes(32),
    program = join(import.meta.dirname, 'main.js'),
    output,
    ...options
  }: LaunchOptions) {
    this.dataFolder = dataFolder
    const args = [`--data-folder=${dataFolder}`, '--remote-control-fd=3', '--key-store-fd=4']
    if (standIns !== undefined) {
      const file = `${dataFolder}.stand-ins.json`
      writeFileSync(file, JSON.stringify(standIns))
      args.push(`--stand-ins=${file}`)
    }
    this.#process = spawn(process.execPath, [program, ...args, ...(options.arguments ?? [])], {
      env: { ...process.env, SHELL: agentsBeside(program).shell, ...options.environment },
      stdio: ['ignore', output ?? 'inherit', output ?? 'inherit', 'pipe', 'pipe'],
    })
    // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- both were asked for as pipes
    const [pipe, key] = this.#process.stdio.slice(3) as [Duplex, Writable]
    key.end(storeKey)
    this.#pipe = pipe
    this.ended = once(this.#process, 'exit').then(([code]) => code)
    void this.ended.then((code) => this.#fail(new Error(`The application ended (${code}).`)))
    const lines = createInterface({ input: pipe }).on('line', (line) => this.#receive(line))
    // When the application is killed these pipes fail; without a listener the error would end this program too.
    for (const end of [lines, pipe, key]) end.on('error', () => {})
  }

  get id(): number | undefined {
    return this.#process.pid
  }

  get hasEnded(): boolean {
    return this.#gone !== undefined
  }

  /** Runs a command in the application; `RemoteCommands` lists them. */
  ask<Name extends Command>(command: Name, ...[options]: Options<Name>): Promise<Answer<Name>>
  async ask(command: Command, options?: unknown): Promise<unknown> {
    if (this.#gone) throw this.#gone
    const id = ++this.#lastId
    const answer = new Promise((resolve, reject) => this.#waiting.set(id, { resolve, reject }))
    this.#pipe.write(`${JSON.stringify({ id, do: command, with: options })}\n`)
    const timer = setTimeout(
      () => this.#settle(id)?.reject(new Error(`${command} got no answer within ${ANSWER_MS} ms`)),
      ANSWER_MS,
    )
    try {
      return await answer
    } finally {
      clearTimeout(timer)
    }
  }

  /** The value of a script expression in the application's own page. */
  async page<T>(script: string): Promise<T> {
    // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- the caller knows what its script returns
    return (await this.ask('page.run', { script, timeoutMs: SCRIPT_LIMIT_MS })) as T
  }

  async picture(file: string) {
    writeFileSync(file, Buffer.from(await this.ask('page.picture'), 'base64'))
  }

  /** Resolves once the application has sent this event, at once if it already has. */
  async waitFor(event: string): Promise<void> {
    if (this.#received.has(event)) return
    await Promise.race([
      new Promise<void>((resolve) => this.#events.set(event, [...(this.#events.get(event) ?? []), resolve])),
      this.ended.then((code) => {
        throw new Error(`The application ended (${code}) before ${event}.`)
      }),
    ])
  }

  /** Quits it as a person would and returns its exit code. */
  async quit(): Promise<number | null> {
    await this.ask('quit').catch(() => {})
    const timer = setTimeout(() => this.#process.kill('SIGKILL'), PATIENCE_MS)
    const code = await this.ended
    clearTimeout(timer)
    return code
  }

  /** Lets its browser crash. When that happens by itself, or to its page, this program fails. */
  async killBrowser() {
    const processes = await this.ask('processes')
    const browser = processes.find(({ parent, name }) => parent === this.id && /chrom|edge/i.test(name))
    if (browser === undefined) throw new Error('The application has no browser.')
    this.#isBrowserKilled = true
    process.kill(browser.pid, 'SIGKILL')
  }

  /** Ends it at once, as a crash would. */
  async kill() {
    this.#process.kill('SIGKILL')
    await this.ended
  }

  #settle(id: number) {
    const waiting = this.#waiting.get(id)
    this.#waiting.delete(id)
    return waiting
  }

  #receive(text: string) {
    const line = lineIn(text)
    if (line === undefined) return
    if ('event' in line) {
      if (line.event === 'crashed') this.#crashed()
      this.#received.add(line.event)
      for (const resolve of this.#events.get(line.event) ?? []) resolve()
      this.#events.delete(line.event)
    } else if (line.ok) this.#settle(line.id)?.resolve(line.value)
    else this.#settle(line.id)?.reject(new Error(line.message))
  }

  #crashed() {
    if (!this.#isBrowserKilled) reportDeath('in the application')
    this.#isBrowserKilled = false
  }

  #fail(error: Error) {
    this.#gone = error
    for (const id of this.#waiting.keys()) this.#settle(id)?.reject(error)
  }
}
