import { execFile } from 'node:child_process'
import { mkdirSync, readdirSync, readFileSync, realpathSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'

const inText = /\d+(\.\d+){3}/
const fileIn = (folder: string) => join(folder, 'program-version')

/**
 * The version of a browser, empty when it does not tell. The user agent needs it before the browser starts. Asking the
 * program takes 50 ms, so the version is saved in its profile folder until the program's file changes.
 */
export async function versionOf(found: string, folder: string): Promise<string> {
  const program = realpathSync(found)
  const { mtimeMs, size } = statSync(program)
  const key = [program, mtimeMs, size].join('|')
  const file = fileIn(folder)
  try {
    const [known, version] = readFileSync(file, 'utf8').split('\n')
    if (known === key && version) return version
  } catch {
    // Nothing is saved yet.
  }
  const version = await ask(program)
  if (version !== '') {
    mkdirSync(folder, { recursive: true })
    writeFileSync(file, `${key}\n${version}`)
  }
  return version
}

/** The program that has used this profile folder last. */
export function userOf(folder: string): string | undefined {
  try {
    return readFileSync(fileIn(folder), 'utf8').split('|')[0]
  } catch {
    return undefined
  }
}

async function ask(program: string): Promise<string> {
  // On Windows `--version` would open a window, but the program's folder contains one that is named after the
  // version.
  const text =
    process.platform === 'win32'
      ? latestVersion(readdirSync(dirname(program)))
      : await promisify(execFile)(program, ['--version'], { timeout: 5_000 }).then(
          ({ stdout }) => stdout,
          () => undefined,
        )
  return inText.exec(text ?? '')?.[0] ?? ''
}

export const latestVersion = (names: readonly string[]): string | undefined =>
  names
    .filter((name) => inText.test(name))
    .toSorted((one, other) => one.localeCompare(other, 'en', { numeric: true }))
    .at(-1)

/** The first number of a version; 0 when it is unknown. */
export const mainNumber = (version: string): number => Number.parseInt(version, 10) || 0
