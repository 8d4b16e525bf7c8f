/*
 * Every product that we register carries the supplier's code with a prefix as its seller code. That is how it is found
 * again on all marketplaces.
 */

const PREFIX = 'QV_'

export const isItemKey = (code: string): boolean => /^W[0-9A-Z]{6}$/.test(code)

export const sellerCode = (itemKey: string): string => `${PREFIX}${itemKey}`

export const withoutPrefix = (code: string): string =>
  code.startsWith(PREFIX) ? code.slice(PREFIX.length) : code

/** Returns the supplier's code of a product that we registered, and undefined for all others. */
export function productIdFromSellerCode(code: string | undefined): string | undefined {
  const itemKey = code?.startsWith(PREFIX) ? withoutPrefix(code) : ''
  return isItemKey(itemKey) ? itemKey : undefined
}

/** Returns the supplier's code that a person typed, with or without the prefix; undefined when it is none. */
export function normalizeProductCode(typed: string): string | undefined {
  const itemKey = withoutPrefix(typed.trim().toUpperCase())
  return isItemKey(itemKey) ? itemKey : undefined
}
