import { ChromiumProcess } from './browser/browser-process'
import { addressBarFeatures } from './browser/browser-start'
import type { StandInHosts } from './parts'

/** Starts a spare process with each new page. Tests would hardly ever use it. */
const spare = 'SpareRendererForSitePerProcess'

/** What test browsers do without, because it costs more than the tests themselves. */
export const featuresOffInTests = [...addressBarFeatures, spare]

/** A real browser for tests. It starts when it is first needed, also after it was closed. */
export const testProcess = (folder: string, standIns?: StandInHosts) =>
  new ChromiumProcess({ folder, windowClass: 'browser-test', standIns, featuresOff: [spare] })
