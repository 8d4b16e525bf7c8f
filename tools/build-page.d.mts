/** Builds the application's own page into this folder. */
export function buildPage(folder: string, options?: { release?: boolean }): Promise<void>

/** The file of the font that the page is set in. */
export const font: string
