/*
 * Declares for TypeScript callers the browser download, which resolves to a path.
 */
import type { InstallOptions } from '@puppeteer/browsers'

export function downloadBrowser(options?: Partial<InstallOptions>): Promise<string>
