import type { Release } from './feed'

/** `target` is the kind of computer: `win32-x64`. */
export function signedText(target: string, release: Release): string
