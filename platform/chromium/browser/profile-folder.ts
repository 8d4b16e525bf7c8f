import { existsSync, mkdirSync, readFileSync, readlinkSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { hostname } from 'node:os'
import { join } from 'node:path'

/** Settings for every window. The browser reads them only when it starts in this folder for the first time. */
const firstPreferences = {
  translate: { enabled: false },
  credentials_enable_service: false,
  profile: {
    // Login pages embed frames of other sites that need their cookies.
    cookie_controls_mode: 0,
    default_content_setting_values: { notifications: 2, geolocation: 2 },
  },
}

/** Prepares the browser's profile folder for a start. */
export async function prepareProfile(folder: string): Promise<void> {
  const preferences = join(folder, 'Default', 'Preferences')
  if (!existsSync(preferences)) {
    mkdirSync(join(folder, 'Default'), { recursive: true })
    writeFileSync(preferences, JSON.stringify(firstPreferences))
  }
  if (process.platform !== 'win32') await releaseLock(folder)
  for (const name of ['Sessions', 'Sessions_Encrypted']) keepNoSessions(join(folder, 'Default', name))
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
