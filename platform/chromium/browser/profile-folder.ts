import {
  existsSync,
  mkdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { hostname } from 'node:os'
import { join } from 'node:path'
import { mainNumber } from './browser-version'

/** Settings for every window. */
const ownPreferences = {
  translate: { enabled: false },
  credentials_enable_service: false,
  profile: {
    // Login pages embed frames of other sites that need their cookies.
    cookie_controls_mode: 0,
    default_content_setting_values: { notifications: 2, geolocation: 2 },
  },
}

/** Prepares a browser's profile folder for a start of this version. */
export async function prepareProfile(folder: string, version: string): Promise<void> {
  if (process.platform !== 'win32') await releaseLock(folder)
  if (mainNumber(textIn(join(folder, 'Last Version'))) > (mainNumber(version) || Infinity))
    removeProfile(folder)
  try {
    writePreferences(folder)
  } catch {
    // The browser also starts on a full disk.
  }
  for (const name of ['Sessions', 'Sessions_Encrypted']) keepNoSessions(join(folder, 'Default', name))
}

/** An older browser can't read what a newer one has written, and one that can't read its preferences forgets ours. */
function removeProfile(folder: string) {
  for (const name of ['Default', 'Local State', 'Last Version']) {
    rmSync(join(folder, name), { recursive: true, force: true, maxRetries: 5 })
  }
}

function writePreferences(folder: string) {
  const file = join(folder, 'Default', 'Preferences')
  const text = textIn(file)
  const saved = recordIn(text)
  if (saved === undefined && text !== '') removeProfile(folder)
  const wanted = JSON.stringify(merged(saved ?? {}, ownPreferences))
  if (saved !== undefined && wanted === JSON.stringify(saved)) return
  mkdirSync(join(folder, 'Default'), { recursive: true })
  writeFileSync(`${file}.new`, wanted)
  renameSync(`${file}.new`, file)
}

type Values = Record<string, unknown>

const isValues = (value: unknown): value is Values =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

function merged(saved: Values, own: Values): Values {
  const result = { ...saved }
  for (const [name, value] of Object.entries(own)) {
    const before = saved[name]
    result[name] = isValues(value) ? merged(isValues(before) ? before : {}, value) : value
  }
  return result
}

function recordIn(text: string): Values | undefined {
  try {
    const value: unknown = JSON.parse(text)
    return isValues(value) ? value : undefined
  } catch {
    return undefined
  }
}

function textIn(file: string): string {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return ''
  }
}

/**
 * Puts a profile out of the way, in case it keeps the browser from starting. Returns undefined when there is none, else
 * what puts it back, or deletes it for good.
 */
export function setAside(folder: string): ((isToBlame: boolean) => void) | undefined {
  const aside = `${folder}.aside`
  try {
    if (!existsSync(join(folder, 'Last Version'))) return undefined
    rmSync(aside, { recursive: true, force: true, maxRetries: 5 })
    renameSync(folder, aside)
  } catch {
    return undefined
  }
  return (isToBlame) => {
    try {
      if (!isToBlame) {
        rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
        renameSync(aside, folder)
      } else rmSync(aside, { recursive: true, force: true, maxRetries: 5 })
    } catch {
      // A process of the browser may still use it. It holds nothing that is missed.
    }
  }
}

/**
 * The browser writes down its windows to restore them after a crash, with all that was typed into them, in clear or
 * under a key that is the same on every computer. We open our windows ourselves. It does without these files if a file
 * is in the place of their folder.
 */
function keepNoSessions(place: string) {
  if (statSync(place, { throwIfNoEntry: false })?.isFile()) return
  try {
    rmSync(place, { recursive: true, force: true, maxRetries: 5 })
    writeFileSync(place, '')
  } catch {
    // A browser that is about to end may still use them. The next start tries it again.
  }
}

/**
 * Removes the browser's lock on the folder. We hold the application's own instance lock, so the browser's can only
 * belong to a browser that is about to end, or be left over. If it names another computer, the browser would show a
 * dialog and not start.
 */
async function releaseLock(folder: string): Promise<void> {
  const deadline = performance.now() + 3_000
  let holder = holderOf(folder)
  while (holder !== undefined && performance.now() < deadline) {
    await new Promise((resolve) => setTimeout(resolve, 50))
    holder = holderOf(folder)
  }
  if (holder !== undefined && isBrowserOf(holder, folder)) process.kill(holder, 'SIGKILL')
  for (const name of ['Lock', 'Socket', 'Cookie']) rmSync(join(folder, `Singleton${name}`), { force: true })
}

/** Returns the process that the lock names, if it runs on this computer. */
function holderOf(folder: string): number | undefined {
  let text: string
  try {
    text = readlinkSync(join(folder, 'SingletonLock'))
  } catch {
    return undefined
  }
  const id = Number(text.split('-').at(-1))
  if (!text.startsWith(`${hostname()}-`) || !Number.isInteger(id) || id <= 1) return undefined
  try {
    process.kill(id, 0)
  } catch {
    return undefined
  }
  // The process id may have been reused by another program.
  return process.platform === 'linux' && !isBrowserOf(id, folder) ? undefined : id
}

function isBrowserOf(id: number, folder: string): boolean {
  try {
    return readFileSync(`/proc/${id}/cmdline`, 'utf8').includes(`--user-data-dir=${folder}`)
  } catch {
    return false
  }
}
