import { homedir } from 'node:os'
import { join } from 'node:path'

/**
 * Names the data folder, the key-store entry and the login item. Never change it, even if the product gets another
 * name: saved logins, settings and the journal of supplier orders would be lost.
 */
export const APP_INTERNAL_NAME = 'kovela-app'

/** The folder that holds all files of the application, inside the system's folder for application data. */
export function ordinaryDataFolder(platform: NodeJS.Platform = process.platform): string {
  return join(applicationData(platform), APP_INTERNAL_NAME)
}

function applicationData(platform: NodeJS.Platform): string {
  const { env } = process
  if (platform === 'win32') return env.APPDATA || join(homedir(), 'AppData', 'Roaming')
  if (platform === 'darwin') return join(homedir(), 'Library', 'Application Support')
  return env.XDG_CONFIG_HOME || join(homedir(), '.config')
}
