/** The browser to start: `KOVELA_BROWSER`, else an installed one, else a downloaded one. */
export function findBrowser(): string | undefined
/** All that can be started, some of them under several names. */
export function findBrowsers(): string[]
export function findDownloadedBrowser(): string | undefined
export function downloadFolder(): string
export function runs(program: string): boolean
