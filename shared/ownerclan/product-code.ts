type ProductCodeClass = 'lumaro' | 'ownerclan' | 'unknown'

const LUMARO_PREFIX = 'QV_'
const OWNERCLAN_CODE = /^W[0-9A-Z]{6}$/

/** Returns where a product comes from, according to the seller's code for it. */
export function classifyProductCode(code: string | undefined): ProductCodeClass {
  if (!code) return 'unknown'
  if (code.startsWith(LUMARO_PREFIX) && code.length > LUMARO_PREFIX.length) return 'lumaro'
  return OWNERCLAN_CODE.test(code) ? 'ownerclan' : 'unknown'
}

/** Returns the supplier's own key for the product. */
export function deriveLumaroOrOwnerclanProductId(code: string | undefined): string | null {
  if (!code) return null
  const codeClass = classifyProductCode(code)
  if (codeClass === 'ownerclan') return code
  // The part after the first hyphen is the option.
  return codeClass === 'lumaro' ? code.slice(LUMARO_PREFIX.length).split('-', 1)[0] || null : null
}
