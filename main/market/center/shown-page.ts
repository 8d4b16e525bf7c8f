import type { WebPage } from '../../../platform/shell'
import { codeOf } from '../../base/errors'

/**
 * Loads a page for a person. When only something on it never comes, such as a picture from another host, they can use the
 * page all the same, and must not lose it while they do.
 */
export async function loadShown(page: WebPage, url: string) {
  const before = page.url()
  try {
    await page.load(url)
  } catch (error) {
    const isShown = codeOf(error) === 'PAGE_TIMEOUT' && !page.isDestroyed() && page.url() !== before
    if (!isShown) throw error
  }
}
