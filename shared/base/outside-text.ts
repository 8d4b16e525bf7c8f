/** Letters that are written from right to left, and invisible marks that turn the direction. */
const TURNS =
  /[\u0590-\u08FF\u200E\u200F\u202A-\u202E\u2066-\u2069\uFB1D-\uFDFF\uFE70-\uFEFC\u{10800}-\u{10FFF}\u{1E800}-\u{1EFFF}]/u
/** Marks that open or close a part of a text. One of them would end the part that we make. */
const BOUNDS = /[\u202A-\u202E\u2066-\u2069]/g

/**
 * A text that somebody else has written, to be put beside our own words and numbers. Without this a buyer's text could
 * show "21" where "12" stands.
 */
export const outside = (text: string): string =>
  TURNS.test(text) ? `\u2068${text.replace(BOUNDS, '')}\u2069` : text
