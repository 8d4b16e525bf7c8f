import type { Screen, ScreenOptions } from '../screen'

/** A screen that is drawn as a picture and checked for accessibility, in both themes. */
export interface Picture {
  name: string
  options?: () => ScreenOptions
  /** Leads from the start of the page to the picture. */
  go?: (screen: Screen) => Promise<unknown>
}
