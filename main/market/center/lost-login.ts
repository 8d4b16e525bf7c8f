import { isRecord } from '../../../shared/base/checks'
import { classifyError } from '../../diagnostics/classify'

/**
 * Whether work in an account has failed because its login is lost. A center may also answer 403 for a single product that
 * it doesn't give out, so `isLoggedIn` then asks it anew.
 */
export async function isLoginLost(error: unknown, isLoggedIn: () => Promise<boolean>): Promise<boolean> {
  if (classifyError(error) !== 'auth') return false
  const isForbidden = isRecord(error) && error.status === 403
  return !(isForbidden && (await isLoggedIn()))
}
