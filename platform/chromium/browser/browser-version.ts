import { execFile } from 'node:child_process'
import { mkdirSync, readdirSync, readFileSync, realpathSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { findBrowser } from './find-browser.mjs'

const inText = /\d+(\.\d+){3}/

/**
 * The version of the installed browser, known before it runs: what pages are told of it is fixed at its start. Asking
 * takes a twentieth of a second, so the answer is kept until another program stands there.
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
    // Not asked yet.
  }
  const version = await ask(program)
  if (version !== '') {
    mkdirSync(folder, { recursive: true })
    writeFileSync(file, `${key}\n${version}`)
  }
  return version
}

async function ask(program: string): Promise<string> {
  // There the program would open a window; its files stand in a folder named by the version.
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
