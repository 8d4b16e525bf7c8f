import type { MarketplaceType } from '../../market/marketplace'
import type { ArgumentCheck } from '../../bridge-contract/define'
import type { ClaimType } from './action-results'

/** Where returns and exchanges can be decided from here. All others only do that in their own center. */
export const decidesClaims: Readonly<Record<MarketplaceType, boolean>> = {
  naver: false,
  toss: true,
  st11: false,
}

export const isClaimType: ArgumentCheck<ClaimType> = (value): value is ClaimType =>
  value === 'RETURN' || value === 'EXCHANGE'
