import { isCenterId } from '../../../shared/account/center-setup'
import { recordOf } from '../../../shared/base/checks'
import { textOf } from '../../../shared/orders/reading/values'
import type { TossPolicy } from '../../../shared/toss/template-inputs'
import { rowsIn, type TossRawTemplates } from '../../../shared/toss/template-rules'
import { CodedError } from '../../base/errors'
import type { TossPage } from '../center/toss-page'

export type Page = Pick<TossPage, 'call'>

const INTERNAL = '/v1/shopping-internal'
export const DELIVERY_TEMPLATES = `${INTERNAL}/delivery-templates`
export const RETURN_TEMPLATES = `${INTERNAL}/exchange-refund-templates`
export const RETURN_LOCATIONS = '/v2/shopping-internal/merchants/group-delivery/exchange-refund-location'
const LOCATIONS_AT_ONCE = '20'

interface ReturnLocation {
  id: number
  /** Empty for places that were never filled in. */
  address: string
}

const itemsOf = async (page: Page, path: string) => rowsIn(recordOf(await page.call(path)).items)

export const deliveryTemplates = (page: Page) => itemsOf(page, DELIVERY_TEMPLATES)
export const returnTemplates = (page: Page) => itemsOf(page, RETURN_TEMPLATES)

/** All that is to be known of the seller's templates, or only what matters for the `chosen` one of returns. */
export async function readTemplates(page: Page, chosen?: number): Promise<TossRawTemplates> {
  const deliveries = await deliveryTemplates(page)
  const returns = await returnTemplates(page)
  const companies = chosen === undefined ? await deliveryCompanies(page) : []
  const place = returns.find(({ id }) => id === chosen)?.groupDeliveryLocationId
  const locations = returns.length > 0 ? await returnLocations(page, place) : []
  return {
    deliveries,
    returns,
    companies: new Map(companies.filter(({ name }) => name !== '').map(({ id, name }) => [id, name])),
    locations: new Map(
      locations.filter(({ address }) => address !== '').map(({ id, address }) => [id, address]),
    ),
  }
}

/** Empty when they can't be read: nothing depends on them but names. */
export async function deliveryCompanies(page: Page) {
  const answer = await page.call(`${INTERNAL}/delivery-companies?filter=ENABLED`).catch(() => undefined)
  return rowsIn(Array.isArray(answer) ? answer : recordOf(answer).items).flatMap(({ id, name, code }) =>
    isCenterId(id) ? [{ id, name: textOf(name), code: textOf(code) }] : [],
  )
}

/** Empty when they can't be read. */
export async function regionPolicies(page: Page): Promise<TossPolicy[]> {
  const answer = await page.call('/v1/shopping-logistics/blocked-region-policies').catch(() => undefined)
  return rowsIn(recordOf(answer).policies).flatMap(
    ({ policyId, name, type, includeJeju, includeIslandMountain }) =>
      typeof policyId === 'number'
        ? [
            {
              policyId,
              name: textOf(name),
              type: textOf(type),
              includeJeju: includeJeju === true,
              includeIslandMountain: includeIslandMountain === true,
            },
          ]
        : [],
  )
}

/** The places to which the seller's goods are returned: all, or those up to the `wanted` one. */
export async function returnLocations(page: Page, wanted?: unknown): Promise<ReturnLocation[]> {
  const locations: ReturnLocation[] = []
  const seen = new Set<string>()
  let cursor = ''
  do {
    const search = new URLSearchParams({ size: LOCATIONS_AT_ONCE, ...(cursor && { nextCursor: cursor }) })
    const { items, paging } = recordOf(await page.call(`${RETURN_LOCATIONS}/v2?${search}`))
    for (const { id, address } of rowsIn(items)) {
      if (isCenterId(id)) locations.push({ id, address: textOf(address).trim() })
    }
    if (locations.some(({ id }) => id === wanted)) break
    cursor = textOf(recordOf(paging).nextCursor)
    if (seen.has(cursor)) {
      throw new CodedError('TOSS_RETURN_LOCATIONS', '토스 반품지 다음 페이지가 반복되었습니다.', {
        cls: 'upstream',
      })
    }
    seen.add(cursor)
  } while (cursor !== '')
  return locations
}
