import { join } from 'node:path'

/**
 * Names the data folder, the key-store entry and the login item. It never changes, whatever the product is called on
 * the screen: logins, settings and the journal of supplier orders would be lost with it.
 */
export const APP_INTERNAL_NAME = 'kovela-app'

interface Place {
  platform: NodeJS.Platform
  env: Record<string, string | undefined>
  home: string
}

/** The folder that holds all files of the application, inside the system's folder for application data. */
export function ordinaryDataFolder({ platform, env, home }: Place): string {
  return join(applicationData({ platform, env, home }), APP_INTERNAL_NAME)
}

function applicationData({ platform, env, home }: Place): string {
  if (platform === 'win32') return env.APPDATA || join(home, 'AppData', 'Roaming')
  if (platform === 'darwin') return join(home, 'Library', 'Application Support')
  return env.XDG_CONFIG_HOME || join(home, '.config')
}
