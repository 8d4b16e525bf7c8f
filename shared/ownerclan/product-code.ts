export type ProductCodeClass = 'lumaro' | 'ownerclan' | 'unknown'

const LUMARO_PREFIX = 'QV_'
const OWNERCLAN_CODE = /^W[0-9A-Z]{6}$/

/** Where the goods of a seller's product code come from. */
export function classifyProductCode(code: string | undefined): ProductCodeClass {
  if (!code) return 'unknown'
  if (code.startsWith(LUMARO_PREFIX) && code.length > LUMARO_PREFIX.length) return 'lumaro'
  return OWNERCLAN_CODE.test(code) ? 'ownerclan' : 'unknown'
}

/** The supplier's key of the item behind a seller's product code. */
export function deriveLumaroOrOwnerclanProductId(code: string | undefined): string | null {
  if (!code) return null
  const codeClass = classifyProductCode(code)
  if (codeClass === 'ownerclan') return code
  // What follows the first hyphen names the option.
  return codeClass === 'lumaro' ? code.slice(LUMARO_PREFIX.length).split('-', 1)[0] || null : null
}
