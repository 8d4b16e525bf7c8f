import type { RegistrationResult } from '../../../shared/products/registration-record'
import type { RegistrationRun } from './registration'

/** For tests: a registration that may always go on. */
export function fakeRun(
  run: Pick<RegistrationRun, 'storeId' | 'store' | 'request'> & Partial<RegistrationRun>,
): RegistrationRun & { result: RegistrationResult } {
  return {
    options: {},
    result: { registered: [], failed: [], excluded: [], replaced: 0, enrichPending: 0 },
    report() {},
    guard() {},
    ready: async () => {},
    idle: async () => {},
    ...run,
  }
}
