import { isUnclearMatch } from './next-actions'
import type { OrderLine } from './order-line'

/** What the supplier has sent for a line. */
interface SupplierParcel {
  courier: string
  number: string
  /** Nobody has made sure yet that the purchase belongs to this order, so the parcel may be that of another one. */
  isGuess: boolean
}

/** Undefined while the supplier has no tracking number, and for a line that was bought elsewhere. */
export function supplierParcel({
  ownerclan,
  supplierManual,
}: Pick<OrderLine, 'ownerclan' | 'supplierManual'>): SupplierParcel | undefined {
  if (supplierManual !== undefined || !ownerclan?.trackingNumber) return undefined
  const { trackingNumber: number, shippingCompany: courier = '', state } = ownerclan
  return { courier, number, isGuess: isUnclearMatch(state) }
}
