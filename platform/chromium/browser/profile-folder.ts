import { existsSync, mkdirSync, readFileSync, readlinkSync, rmSync, writeFileSync } from 'node:fs'
import { hostname } from 'node:os'
import { join } from 'node:path'

/** How the browser behaves in every window; it reads this before its first start in the folder. */
const firstPreferences = {
  translate: { enabled: false },
  credentials_enable_service: false,
  profile: {
    // Login pages embed frames of other sites that need their cookies.
    cookie_controls_mode: 0,
    default_content_setting_values: { notifications: 2, geolocation: 2 },
  },
}

/** Makes the browser's own profile folder ready for a start. */
export async function prepareProfile(folder: string): Promise<void> {
  const preferences = join(folder, 'Default', 'Preferences')
  if (!existsSync(preferences)) {
    mkdirSync(join(folder, 'Default'), { recursive: true })
    writeFileSync(preferences, JSON.stringify(firstPreferences))
  }
  if (process.platform !== 'win32') await releaseLock(folder)
}

/**
 * The application's own instance lock says that nobody else may use this folder. What holds it still is a browser
 * that is about to end, or a lock left behind; one that names another computer would stop the start with a dialog.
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

/** The living process of this computer that the lock names. */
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
  // The number may have gone to another program since.
  return process.platform === 'linux' && !isBrowserOf(id, folder) ? undefined : id
}

function isBrowserOf(id: number, folder: string): boolean {
  try {
    return readFileSync(`/proc/${id}/cmdline`, 'utf8').includes(`--user-data-dir=${folder}`)
  } catch {
    return false
  }
}
