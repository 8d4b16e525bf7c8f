import type { Display } from '../shell'
import type { ServicePage } from './service-page'

/** Returns the screens as the browser sees them, in the units in which it places windows. */
export async function displays(page: ServicePage): Promise<Display[]> {
  const held = page.hold()
  try {
    const list: Display[] = JSON.parse(String(await (await held).evaluate(SCREENS)))
    return list
  } finally {
    page.release()
  }
}

const SCREENS = `getScreenDetails().then(({ screens }) => JSON.stringify(screens.map(screen => ({
  bounds: { x: screen.left, y: screen.top, width: screen.width, height: screen.height },
  workArea: { x: screen.availLeft, y: screen.availTop, width: screen.availWidth, height: screen.availHeight },
  scaleFactor: screen.devicePixelRatio,
  primary: screen.isPrimary,
}))))`
