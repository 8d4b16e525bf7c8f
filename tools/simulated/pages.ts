import { type Clock, systemClock } from '../../main/base/clock'
import type { TestPage } from '../../platform/chromium/test-browser'
import type { Answer } from '../../stand-ins/server'
import { SimulatedDesktop } from './desktop'
import { abortOf, type Sent } from './network'

/**
 * The desktop without a browser, and a site of these pages, by path and query. For tests of what our scripts do in a
 * page. One that is not listed never answers.
 */
export function simulatedPages(pages: Record<string, TestPage>, clock: Clock = systemClock) {
  const requests: string[] = []
  const network = {
    online: true,
    async send({ pathname, search }: URL, { signal }: Sent = {}): Promise<Answer> {
      const address = pathname + search
      requests.push(address)
      const { status = 200, headers, body = '' } = pages[address] ?? (await abortOf(signal))
      return { status, headers: { 'content-type': 'text/html; charset=utf-8', ...headers }, body }
    },
  }
  const desktop = new SimulatedDesktop({ clock, network })
  return {
    requests,
    site: 'https://center.example',
    otherSite: 'https://other.example',
    openPage: () => desktop.openHiddenPage('test'),
  }
}
