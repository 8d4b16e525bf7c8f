import { type ChildProcess, spawn } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import type { Duplex, Writable } from 'node:stream'
import type { RemoteCommands } from '../main/app/development/remote-control'
import type { FakeServerAddress } from '../stand-ins/server'

/*
 * Starts the built application as a process of its own and works it like a person: for the demo, the journeys in
 * tests/ and the bench.
 */

export interface LaunchOptions {
  dataFolder: string
  standIns?: FakeServerAddress
  /** Stays the same for one data folder, or nothing in it can be read again. */
  storeKey?: Uint8Array
  arguments?: readonly string[]
  /** The built `main.js`; the one beside this program unless given. */
  program?: string
  environment?: Record<string, string>
  /** An open file for what it writes; the terminal unless given. */
  output?: number
}

type Command = keyof RemoteCommands
type Question<Name extends Command> = Parameters<RemoteCommands[Name]>
type Answer<Name extends Command> = Awaited<ReturnType<RemoteCommands[Name]>>

interface Waiting {
  resolve(value: unknown): void
  reject(error: Error): void
}

/** Long enough for a slow machine; nothing that is asked takes longer by itself. */
const ANSWER_MS = 60_000
const QUIT_MS = 15_000

export class Application {
  readonly #process: ChildProcess
  readonly #pipe: Duplex
  readonly #waiting = new Map<number, Waiting>()
  readonly #events = new Map<string, (() => void)[]>()
  readonly #told = new Set<string>()
  readonly ended: Promise<number | null>
  #questions = 0
  #gone: Error | undefined

  constructor({
    dataFolder,
    standIns,
    storeKey = randomBytes(32),
    program = join(import.meta.dirname, 'main.js'),
    output,
    ...options
  }: LaunchOptions) {
    const args = [`--data-folder=${dataFolder}`, '--remote-control-fd=3', '--key-store-fd=4']
    if (standIns !== undefined) {
      const file = `${dataFolder}.stand-ins.json`
      writeFileSync(file, JSON.stringify(standIns))
      args.push(`--stand-ins=${file}`)
    }
    this.#process = spawn(process.execPath, [program, ...args, ...(options.arguments ?? [])], {
      env: { ...process.env, ...options.environment },
      stdio: ['ignore', output ?? 'inherit', output ?? 'inherit', 'pipe', 'pipe'],
    })
    // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- both were asked for as pipes
    const [pipe, key] = this.#process.stdio.slice(3) as [Duplex, Writable]
    key.end(storeKey)
    this.#pipe = pipe
    this.ended = once(this.#process, 'exit').then(([code]) => code)
    void this.ended.then((code) => this.#fail(new Error(`The application ended (${code}).`)))
    const lines = createInterface({ input: pipe }).on('line', (line) => this.#hear(JSON.parse(line)))
    // They break when the application is killed; its end is told by the process.
    for (const end of [lines, pipe, key]) end.on('error', () => {})
  }

  get id(): number | undefined {
    return this.#process.pid
  }

  get hasEnded(): boolean {
    return this.#gone !== undefined
  }

  /** Asks the application to do something; `RemoteCommands` lists what it can. */
  ask<Name extends Command>(command: Name, ...[options]: Question<Name>): Promise<Answer<Name>>
  async ask(command: Command, options?: unknown): Promise<unknown> {
    if (this.#gone) throw this.#gone
    const id = ++this.#questions
    const answer = new Promise((resolve, reject) => this.#waiting.set(id, { resolve, reject }))
    this.#pipe.write(`${JSON.stringify({ id, do: command, with: options })}\n`)
    const timer = setTimeout(
      () => this.#settle(id)?.reject(new Error(`${command} was not answered within ${ANSWER_MS} ms`)),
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
    // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- the caller knows what its script answers
    return (await this.ask('page.run', { script })) as T
  }

  async picture(file: string) {
    writeFileSync(file, Buffer.from(await this.ask('page.picture'), 'base64'))
  }

  /** Resolves the first time that the application tells this event, also when it has by now. */
  async told(event: string): Promise<void> {
    if (this.#told.has(event)) return
    await Promise.race([
      new Promise<void>((resolve) => this.#events.set(event, [...(this.#events.get(event) ?? []), resolve])),
      this.ended.then((code) => {
        throw new Error(`The application ended (${code}) before ${event}.`)
      }),
    ])
  }

  /** Quits it in the ordinary way and answers its exit code. */
  async quit(): Promise<number | null> {
    await this.ask('quit').catch(() => {})
    const timer = setTimeout(() => this.#process.kill('SIGKILL'), QUIT_MS)
    const code = await this.ended
    clearTimeout(timer)
    return code
  }

  /** As a crash or a power failure would end it. */
  async kill() {
    this.#process.kill('SIGKILL')
    await this.ended
  }

  #settle(id: number) {
    const waiting = this.#waiting.get(id)
    this.#waiting.delete(id)
    return waiting
  }

  #hear(line: { id: number; ok: boolean; value: unknown; message: string } | { event: string }) {
    if ('event' in line) {
      this.#told.add(line.event)
      for (const resolve of this.#events.get(line.event) ?? []) resolve()
      this.#events.delete(line.event)
    } else if (line.ok) this.#settle(line.id)?.resolve(line.value)
    else this.#settle(line.id)?.reject(new Error(line.message))
  }

  #fail(error: Error) {
    this.#gone = error
    for (const id of this.#waiting.keys()) this.#settle(id)?.reject(error)
  }
}
