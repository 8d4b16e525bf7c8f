import { type ChildProcess, spawn } from 'node:child_process'
import { accessSync, constants } from 'node:fs'
import { Socket } from 'node:net'
import { delimiter, join } from 'node:path'

const DEADLINE_MS = 10_000

export interface RunOptions {
  /** Written to the program's standard input. */
  input?: string
  /** Added to our own environment. Texts from outside go here, because inside a script they could run as code. */
  environment?: Record<string, string>
  deadlineMs?: number
  /** False for programs that leave a process running, which would keep the output open. */
  output?: boolean
}

export interface RunResult {
  /** The program ended in time and reported success. */
  ok: boolean
  output: string
}

/** Runs small programs of the operating system, without a shell. They end with the application. */
export class SystemPrograms {
  readonly #running = new Set<ChildProcess>()
  readonly #atExit = () => {
    for (const child of this.#running) child.kill()
  }

  /** Returns the path of the first of these programs that is installed. */
  find(...names: string[]): string | undefined {
    const folders = (process.env['PATH'] ?? '').split(delimiter).filter((folder) => folder.startsWith('/'))
    for (const name of names) {
      const file = folders.map((folder) => join(folder, name)).find(isProgram)
      if (file) return file
    }
    return undefined
  }

  run(file: string, programArguments: readonly string[], options: RunOptions = {}): Promise<RunResult> {
    return new Promise((resolve) => {
      const child = this.start(file, programArguments, options)
      const timer = setTimeout(() => child.kill('SIGKILL'), options.deadlineMs ?? DEADLINE_MS)
      timer.unref()
      let output = ''
      child.stdout?.setEncoding('utf8').on('data', (text: string) => {
        output += text
      })
      child.on('error', () => {
        clearTimeout(timer)
        resolve({ ok: false, output })
      })
      child.on(options.output === false ? 'exit' : 'close', (code) => {
        clearTimeout(timer)
        resolve({ ok: code === 0, output })
      })
      child.stdin?.end(options.input ?? '')
    })
  }

  /** Starts a program that runs until it is killed, its input ends, or the application ends. */
  start(file: string, programArguments: readonly string[], options: RunOptions = {}): ChildProcess {
    const child = spawn(file, programArguments, {
      stdio: ['pipe', options.output === false ? 'ignore' : 'pipe', 'ignore'],
      env: { ...process.env, ...options.environment },
      windowsHide: true,
    })
    if (this.#running.size === 0) process.on('exit', this.#atExit)
    this.#running.add(child)
    const ended = () => {
      if (this.#running.delete(child) && this.#running.size === 0) process.off('exit', this.#atExit)
    }
    child.on('exit', ended)
    child.on('error', ended)
    // The program may end before it has read all its input.
    child.stdin?.on('error', () => {})
    child.unref()
    for (const stream of [child.stdin, child.stdout]) if (stream instanceof Socket) stream.unref()
    return child
  }

  /**
   * Runs a fixed PowerShell script. Pass varying texts through the environment or the input, never inside the script.
   */
  powerShell(script: string, options: RunOptions = {}): Promise<RunResult> {
    return this.run(windowsProgram(POWERSHELL), powerShellArguments(script), options)
  }

  startPowerShell(script: string): ChildProcess {
    return this.start(windowsProgram(POWERSHELL), powerShellArguments(script), { output: false })
  }
}

const POWERSHELL = 'System32\\WindowsPowerShell\\v1.0\\powershell.exe'

/** Returns the full path of a program in the Windows folder, so that no other program of that name is started. */
export function windowsProgram(path: string): string {
  return `${process.env['SystemRoot'] ?? 'C:\\Windows'}\\${path}`
}

function powerShellArguments(script: string): string[] {
  const encoded = Buffer.from(`$ProgressPreference = 'SilentlyContinue'\n${script}`, 'utf16le')
  return ['-NoProfile', '-NonInteractive', '-EncodedCommand', encoded.toString('base64')]
}

function isProgram(file: string): boolean {
  try {
    accessSync(file, constants.X_OK)
    return true
  } catch {
    return false
  }
}
