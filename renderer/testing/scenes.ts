import type { Screen, ScreenOptions } from './screen'

/** A screen worth a picture. Each is also checked for barriers, in both themes. */
export interface Scene {
  name: string
  options?: () => ScreenOptions
  /** Leads from the start of the page to the scene. */
  go?: (screen: Screen) => Promise<unknown>
}
