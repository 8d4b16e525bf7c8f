/*
 * Gives every registration log entry the same area and operation, so callers supply only what
 * differs.
 */
import type { DiagLogInput } from '../../../shared/diagnostics/log-record'
import { diag } from '../../diagnostics/diag'

export const logRegistration = (
  storeId: string,
  entry: Pick<DiagLogInput, 'level' | 'code' | 'message' | 'cls'>,
) => diag.log({ area: 'st11', operation: 'product-register', storeId, ...entry })
