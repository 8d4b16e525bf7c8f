import type { RegistrationRequest, RegistrationResult } from '../../shared/products/registration-record'
import type { RegistrationOptions } from '../market/products/registration/registration'

/** Registers products in a store of any marketplace. Resolves when the whole run has ended. */
export type RegisterProducts = (
  storeId: string,
  request: RegistrationRequest,
  options?: RegistrationOptions,
) => Promise<RegistrationResult>
