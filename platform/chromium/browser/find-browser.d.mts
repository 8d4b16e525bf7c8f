/** The browser to start: `KOVELA_BROWSER`, else an installed one, else a downloaded one. */
export function findBrowser(): string | undefined
export function findDownloadedBrowser(): string | undefined
export function downloadFolder(): string
export function runs(program: string): boolean
