import { createHash } from 'node:crypto'
import { readFileSync, realpathSync, writeFileSync } from 'node:fs'
import { findBrowsers } from './find-browser.mjs'
import { userOf } from './browser-version'

export interface InstalledBrowser {
  program: string
  /** Its profile. Another browser might not be able to read it. */
  folder: string
  /** It was the last one to start. */
  hasServed: boolean
}

/** The installed browsers, first the one that has served last. `folder`: the profile of the first one that was used. */
export class InstalledBrowsers {
  constructor(private readonly folder: string) {}

  list(): InstalledBrowser[] {
    const found = new Map(findBrowsers().map((program) => [nameOf(program), program]))
    const names = [...found.keys()]
    const user = userOf(this.folder)
    const owner = user !== undefined && found.has(user) ? user : names[0]
    const last = this.#lastServed()
    return [...found]
      .map(([name, program]) => ({
        program,
        folder: name === owner ? this.folder : `${this.folder}-${shortened(name)}`,
        hasServed: name === last,
      }))
      .toSorted((one, other) => Number(other.hasServed) - Number(one.hasServed))
  }

  serves({ program, hasServed }: InstalledBrowser) {
    if (hasServed) return
    try {
      writeFileSync(this.#file, nameOf(program))
    } catch {
      // The next start begins with the first one again.
    }
  }

  get #file() {
    return `${this.folder}-program`
  }

  #lastServed(): string | undefined {
    try {
      return readFileSync(this.#file, 'utf8')
    } catch {
      return undefined
    }
  }
}

/** Some are found under several names. */
const nameOf = (program: string) => realpathSync(program)

const shortened = (name: string) => createHash('sha256').update(name).digest('hex').slice(0, 8)
