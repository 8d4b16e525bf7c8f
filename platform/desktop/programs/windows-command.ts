import { readFileSync } from 'node:fs'
import { win32 } from 'node:path'
import { isProgram, onSearchPath } from './search-path'

type Command = [program: string, programArguments: readonly string[]]

const thisComputer = { read: (file: string) => readFileSync(file, 'utf8'), isProgram, onSearchPath }

/**
 * Many programs are installed on Windows as a script (`.cmd`) that starts them. Node starts none, and the command
 * interpreter would read the arguments as its own. So this returns what the script starts. Throws with the code
 * `NO_PROGRAM` when it names nothing that can be started.
 */
export function windowsCommand(
  program: string,
  programArguments: readonly string[],
  computer = thisComputer,
): Command {
  if (!/\.(cmd|bat)$/i.test(program)) return [program, programArguments]
  const folder = win32.dirname(program)
  const target = startedBy(program, computer.read)
  if (target !== undefined) {
    const file = win32.join(folder, target)
    if (/\.exe$/i.test(file)) return [file, programArguments]
    if (/\.[cm]?js$/i.test(file)) {
      const beside = win32.join(folder, 'node.exe')
      const runtime = computer.isProgram(beside) ? beside : (computer.onSearchPath('node.exe') ?? 'node')
      return [runtime, [file, ...programArguments]]
    }
  }
  throw Object.assign(new Error(`Nothing can be started by ${program}`), { code: 'NO_PROGRAM' })
}

/** The last file beside the script that it names in quotes, other than the runtime. */
function startedBy(script: string, read: (file: string) => string): string | undefined {
  let text: string
  try {
    text = read(script)
  } catch {
    return undefined
  }
  return [...text.matchAll(/"(?:%dp0%|%~dp0)[\\/]*([^"]*)"/gi)]
    .map(([, file = '']) => file.trim())
    .findLast((file) => file !== '' && win32.basename(file).toLowerCase() !== 'node.exe')
}

/** Returns the full path of a program in the Windows folder, so that no other program of that name is started. */
export function windowsProgram(path: string): string {
  return `${process.env['SystemRoot'] ?? 'C:\\Windows'}\\${path}`
}
