import { execFile } from 'node:child_process'
import { mkdirSync, readdirSync, readFileSync, realpathSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { findBrowser } from './find-browser.mjs'

const inText = /\d+(\.\d+){3}/

/**
 * The version of the installed browser. The user agent needs it before the browser starts. Asking the program takes
 * 50 ms, so the version is saved until the program's file changes.
 */
export async function installedVersion(folder: string): Promise<string> {
  const found = findBrowser()
  if (found === undefined) return ''
  const program = realpathSync(found)
  const { mtimeMs, size } = statSync(program)
  const key = [program, mtimeMs, size].join('|')
  const file = join(folder, 'program-version')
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

async function ask(program: string): Promise<string> {
  // On Windows `--version` would open a window, but the program's folder contains one that is named after the
  // version.
  const text =
    process.platform === 'win32'
      ? readdirSync(dirname(program))
          .filter((name) => inText.test(name))
          .toSorted()
          .at(-1)
      : await promisify(execFile)(program, ['--version'], { timeout: 5_000 }).then(
          ({ stdout }) => stdout,
          () => undefined,
        )
  return inText.exec(text ?? '')?.[0] ?? ''
}
