import { type ChildProcess, spawn, spawnSync } from 'node:child_process'
import { Socket } from 'node:net'
import { delimiter, dirname } from 'node:path'
import type { ProgramEnd, ProgramOptions, RunningProgram } from '../../shell'
import { windowsCommand, windowsProgram } from './windows-command'

/** How long a program that was asked to end may take before it is killed. */
const END_MS = 3_000
/** How long the output of a program that has ended may stay open: what it has left running can keep it. */
const CLOSE_MS = 2_000
const LONGEST_ERRORS = 4_000
const QUIET = { stdio: 'ignore', windowsHide: true } as const

export interface ProcessOptions extends ProgramOptions {
  /** Gets the output as it comes. */
  onOutput?: (text: string) => void
  /** False for programs that leave a process running, which would keep the output open. */
  output?: boolean
}

type How = Omit<ProgramEnd, 'errors'>

/** A program that we have started, with all that it starts. */
export class Process implements RunningProgram {
  readonly ended: Promise<ProgramEnd>
  #errors = ''
  #hasEnded = false
  #ending: NodeJS.Timeout | undefined
  #settle: (how: How) => void = () => {}

  /** `onGone` is called once there is nothing left that `kill` would have to end. */
  constructor(
    private readonly child: ChildProcess,
    private readonly onGone: () => void,
    { input, onOutput }: ProcessOptions,
  ) {
    child.stdout?.setEncoding('utf8').on('data', (text: string) => onOutput?.(text))
    child.stderr?.setEncoding('utf8').on('data', (text: string) => {
      this.#errors = (this.#errors + text).slice(-LONGEST_ERRORS)
    })
    // The program may end before it has read all its input.
    child.stdin?.on('error', () => {})
    if (input !== undefined) child.stdin?.end(input)
    child.unref()
    for (const stream of child.stdio) if (stream instanceof Socket) stream.unref()
    this.ended = this.#end()
  }

  end() {
    if (this.#hasEnded || this.#ending !== undefined) return
    endTree(this.child, 'SIGTERM')
    this.#ending = setTimeout(() => {
      this.kill()
      this.onGone()
      // Some can't be killed, such as those that the person runs as administrator.
      setTimeout(() => this.#settle({ signal: 'SIGKILL' }), CLOSE_MS).unref()
    }, END_MS).unref()
  }

  /** Ends it too, and lets nobody wait for that. */
  giveUp() {
    this.end()
    this.#settle({})
  }

  /** Ends it at once. */
  kill() {
    endTree(this.child, 'SIGKILL')
  }

  async #end(): Promise<ProgramEnd> {
    const how = await this.#closed()
    this.#hasEnded = true
    for (const stream of this.child.stdio) stream?.destroy()
    if (this.#ending === undefined) this.onGone()
    return { ...how, errors: this.#errors }
  }

  #closed(): Promise<How> {
    const { child } = this
    return new Promise((resolve) => {
      this.#settle = resolve
      let closing: NodeJS.Timeout | undefined
      child.on('exit', (code, signal) => {
        closing = setTimeout(resolve, CLOSE_MS, howOf(code, signal)).unref()
      })
      child.on('close', (code, signal) => {
        clearTimeout(closing)
        resolve(howOf(code, signal))
      })
      child.on('error', (failure) => {
        if (child.pid === undefined) resolve({ failure })
      })
    })
  }
}

const howOf = (code: number | null, signal: string | null): How => ({
  code: code ?? undefined,
  signal: signal ?? undefined,
})

/** Throws when the program cannot even be tried; other failures are told by its `error` event. */
export function spawnProgram(
  program: string,
  programArguments: readonly string[],
  options: ProcessOptions,
): ChildProcess {
  const isWindows = process.platform === 'win32'
  const [file, fileArguments] = isWindows
    ? windowsCommand(program, programArguments)
    : [program, programArguments]
  const output = options.output === false ? 'ignore' : 'pipe'
  return spawn(file, fileArguments, {
    cwd: options.folder,
    env: environmentOf(program, options),
    stdio: ['pipe', output, output],
    windowsHide: true,
    // A process group of its own, so that its children can be ended with it.
    detached: !isWindows,
  })
}

function environmentOf(program: string, { environment, ownFolderFirst }: ProgramOptions) {
  const all: NodeJS.ProcessEnv = { ...process.env, ...environment }
  if (ownFolderFirst !== true) return all
  // Windows writes it `Path`.
  const name = 'PATH' in all ? 'PATH' : Object.keys(all).find((key) => key.toUpperCase() === 'PATH')
  const folders = [dirname(program), all[name ?? 'PATH']].filter(Boolean)
  return { ...all, [name ?? 'PATH']: folders.join(delimiter) }
}

/** On Windows programs without a window hear no request to end, so there both signals end them at once. */
function endTree(child: ChildProcess, signal: 'SIGTERM' | 'SIGKILL') {
  const { pid } = child
  if (pid === undefined) return
  if (process.platform !== 'win32') {
    try {
      process.kill(-pid, signal)
    } catch {
      // All of them have ended.
    }
    return
  }
  if (child.exitCode !== null) return
  const taskkill = windowsProgram('System32\\taskkill.exe')
  const tree = ['/pid', String(pid), '/T', '/F']
  if (signal === 'SIGTERM') {
    spawn(taskkill, tree, QUIET)
      .on('error', () => child.kill())
      .on('exit', (code) => code === 0 || child.kill())
      .unref()
  } else {
    // Waits for it, because our own process may end right after this and would take it along.
    spawnSync(taskkill, tree, { ...QUIET, timeout: CLOSE_MS })
    child.kill()
  }
}

/** Starts a program that goes on when the application ends. */
export function startForGood(
  program: string,
  programArguments: readonly string[],
  options: { folder?: string; verbatim?: boolean } = {},
): ChildProcess {
  const child = spawn(program, programArguments, {
    cwd: options.folder,
    detached: true,
    stdio: 'ignore',
    windowsVerbatimArguments: options.verbatim ?? false,
  })
  child.on('error', () => {}).unref()
  return child
}
