/*
 * Starts other programs, collects what they write and sees to their end. `run` and `start` both go
 * through `#start`, which keeps each `Process` in a shared set until it is gone; one exit handler
 * kills what is still in the set. `run` gathers the whole output under a time limit, while `start`
 * hands on lines and sets no limit. A program that can't be started gives a result with a
 * `failure` instead of an exception.
 */
import type { ChildProcess } from 'node:child_process'
import { basename } from 'node:path'
import type { ProgramOptions, ProgramResult, Programs, RunningProgram, WantedProgram } from '../../shell'
import { lineReader } from './lines'
import { Process, type ProcessOptions, spawnProgram } from './process'
import { isProgram, onSearchPath } from './search-path'
import { windowsProgram } from './windows-command'

const RUN_MS = 10_000
/** A shell whose start-up files hang must not keep anybody waiting. */
const SHELL_MS = 5_000

type RunOptions = ProgramOptions & Pick<ProcessOptions, 'output'> & { limitMs?: number }

/** Runs other programs. What still runs at the end of the application is killed. */
export class DesktopPrograms implements Programs {
  readonly #running = new Set<Process>()
  /**
   * This is a field and not a method, because `process.off` needs the very function that
   * `process.on` was given.
   */
  readonly #atExit = () => {
    for (const one of this.#running) one.kill()
  }

  async find(wanted: readonly WantedProgram[]): Promise<(string | undefined)[]> {
    const names = wanted.map(({ name }) => name)
    const known = process.platform === 'win32' ? names.map(onWindows) : await this.#knownToShell(names)
    // What the shell or the search path knows goes before the places, which are tried in their
    // order.
    return wanted.map(({ places }, index) => known[index] ?? places.find(isProgram))
  }

  /** Returns the path of the first of these programs of the system that is installed. */
  installed(...names: string[]): string | undefined {
    return onSearchPath(...names)
  }

  async run(
    program: string,
    programArguments: readonly string[],
    { limitMs = RUN_MS, ...options }: RunOptions = {},
  ): Promise<ProgramResult> {
    let output = ''
    const started = this.#start(program, programArguments, {
      input: '',
      ...options,
      // It stands after the caller's options so that they can't replace it, whereas the empty
      // `input` above is a default that they may replace.
      onOutput: (text) => (output += text),
    })
    // The timer is unreferenced, so it doesn't keep the application alive by itself.
    const limit = setTimeout(() => started.giveUp(), limitMs).unref()
    const end = await started.ended
    clearTimeout(limit)
    return { ...end, output }
  }

  start(
    program: string,
    programArguments: readonly string[],
    { onLine = () => {}, ...options }: ProcessOptions & { onLine?: (line: string) => void } = {},
  ): RunningProgram {
    const lines = lineReader(onLine)
    const started = this.#start(program, programArguments, {
      ...options,
      onOutput: (text) => lines.read(text),
    })
    const ended = started.ended.then((end) => {
      // A last line without a line break is handed on here, before `ended` resolves for the
      // caller.
      lines.end()
      return end
    })
    return { ended, end: () => started.end() }
  }

  /**
   * Runs a fixed PowerShell script. Pass varying texts through the environment or the input, never inside the script.
   */
  powerShell(script: string, options: RunOptions = {}): Promise<ProgramResult> {
    return this.run(windowsProgram(POWERSHELL), powerShellArguments(script), options)
  }

  startPowerShell(script: string): RunningProgram {
    return this.start(windowsProgram(POWERSHELL), powerShellArguments(script), { output: false })
  }

  #start(
    program: string,
    programArguments: readonly string[],
    options: ProcessOptions,
  ): RunningProgram & Pick<Process, 'giveUp'> {
    let child: ChildProcess
    try {
      child = spawnProgram(program, programArguments, options)
    } catch (failure) {
      return { ended: Promise.resolve({ failure, errors: '' }), end() {}, giveUp() {} }
    }
    // `delete` is false on a second call, so the handler is taken off once. `started` is declared
    // below, so `gone` must not be called while the constructor runs.
    const gone = () => {
      if (this.#running.delete(started) && this.#running.size === 0) process.off('exit', this.#atExit)
    }
    const started = new Process(child, gone, options)
    // The size must be read before the program is added; afterwards the set is never empty and the
    // handler would be missing.
    if (this.#running.size === 0) process.on('exit', this.#atExit)
    this.#running.add(started)
    return started
  }

  /** An application that was started from the desktop doesn't know the folders that the person's shell adds. */
  async #knownToShell(names: readonly string[]): Promise<(string | undefined)[]> {
    const shell = process.env['SHELL'] || '/bin/zsh'
    // The names become part of the shell's script as they stand, so they must be plain words.
    const question = names.map((name) => `command -v ${name}`).join('; ')
    const { output } = await this.run(shell, ['-ilc', question], { limitMs: SHELL_MS })
    // The start-up files may have printed something too.
    const lines = output.split('\n').map((line) => line.trim())
    const files = lines.filter((line) => line.startsWith('/') && isProgram(line))
    // A name that isn't found prints no path, so answers are matched by file name and not by
    // position. The last match wins, because start-up files print before the answers.
    return names.map((name) => files.findLast((file) => basename(file) === name))
  }
}

/**
 * An `.exe` in a later folder goes before a `.cmd` in an earlier one, because `onSearchPath`
 * searches all folders for one name first.
 */
const onWindows = (name: string) => onSearchPath(`${name}.exe`, `${name}.cmd`)

const POWERSHELL = 'System32\\WindowsPowerShell\\v1.0\\powershell.exe'

function powerShellArguments(script: string): string[] {
  // `-EncodedCommand` takes Base64 of UTF-16LE text, which spares the script any quoting.
  const encoded = Buffer.from(`$ProgressPreference = 'SilentlyContinue'\n${script}`, 'utf16le')
  return ['-NoProfile', '-NonInteractive', '-EncodedCommand', encoded.toString('base64')]
}
