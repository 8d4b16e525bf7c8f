import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

/**
 * Returns the environment in which a browser writes no reports of its crashes. They hold its memory, with all passwords in
 * it, and would go to the folder of the person's own browser. No switch turns them off.
 */
export function withoutCrashReports(folder: string): NodeJS.ProcessEnv {
  const place = join(folder, 'Crashes')
  try {
    // Some systems write there nevertheless.
    rmSync(place, { recursive: true, force: true })
    mkdirSync(place, { recursive: true })
    // In the place of a folder without which the browser gives up its reports.
    writeFileSync(join(place, 'new'), '')
  } catch {
    // A browser that is about to end may still use it.
  }
  return { BREAKPAD_DUMP_LOCATION: place }
}
