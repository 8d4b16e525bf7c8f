/** Builds the application's own page into this folder. */
export function buildPage(folder: string, options?: { release?: boolean }): Promise<void>
