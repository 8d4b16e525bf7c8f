/*
 * Options as they are registered in the seller centers, which refuse some characters. Orders come back with these texts.
 */

/** Removes what the centers refuse in names of options. */
export const clean = (text = '') =>
  text
    .replaceAll(/[\\*?"<>]/g, ' ')
    .replaceAll(/\s+/g, ' ')
    .trim()

export const centerOptionValue = (text: string | undefined): string => clean(clean(text).replaceAll(',', ' '))

export const centerOptionName = (text: string | undefined): string => clean(text).slice(0, 25) || '옵션'

/** Stands between the values of an option where they make one text. */
export const JOINT = ' / '
