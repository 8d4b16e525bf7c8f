import type { RegistrationRequest, RegistrationResult } from '../../shared/products/registration-record'

export interface RegistrationOptions {
  /** Not asked for by a person: `true` to fill a store, `rotate` to replace deleted products. */
  automatic?: true | 'rotate'
  /** Goes on with codes that an earlier run did not finish. */
  resumePreparation?: boolean
}

/** Registers products in a store of any marketplace. Resolves when the whole run has ended. */
export type RegisterProducts = (
  storeId: string,
  request: RegistrationRequest,
  options?: RegistrationOptions,
) => Promise<RegistrationResult>
