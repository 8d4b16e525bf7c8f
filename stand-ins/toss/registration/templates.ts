import { places, placesNamed } from '../../places'
import type { Site } from '../../server'
import type { Account } from '../accounts'
import { refuse, shopOf, success } from '../envelope'
import { couriers } from '../orders/couriers'
import { merchantOf } from '../products/routes'

const API = '/api-public'
const DELIVERIES = `${API}/v1/shopping-internal/delivery-templates`
const RETURNS = `${API}/v1/shopping-internal/exchange-refund-templates`
const LOCATIONS = `${API}/v2/shopping-internal/merchants/group-delivery/exchange-refund-location`
const PAGE = 20

type Row = Record<string, unknown> & { id: number }

interface Shop {
  deliveries: Row[]
  returns: Row[]
  locations: Row[]
}

/** The second one leaves out Jeju. */
export const policies = [
  { policyId: 71, name: '제주 제외', type: 'CUSTOM', includeJeju: true, includeIslandMountain: false },
  {
    policyId: 72,
    name: '전국 배송',
    type: 'ALL_AVAILABLE',
    includeJeju: false,
    includeIslandMountain: false,
  },
]

const isText = (value: unknown) => typeof value === 'string' && value.trim() !== ''

/** What sellers have set up for the delivery and the return of their goods. */
export class Templates {
  /** The next pages of return locations never end. */
  repeatsCursor = false
  readonly #shops = new Map<string, Shop>()
  #lastId = 4000

  /** Shops have what earlier products were registered with. */
  of(merchantId: string): Shop {
    const known = this.#shops.get(merchantId)
    if (known !== undefined) return known
    const locations = Array.from({ length: 45 }, (_, index) => ({
      id: ++this.#lastId,
      // One was never filled in.
      address: index === 3 ? ' ' : `${places[index % places.length]?.road} ${index + 1}호`,
    }))
    const shop: Shop = {
      locations,
      deliveries: [
        {
          id: ++this.#lastId,
          templateName: '기본 배송',
          isMain: true,
          deliveryCompanyId: 1,
          preparationDays: 2,
          jejuDeliveryFee: 4000,
          islandsMountainsDeliveryFee: 6000,
          deliveryBlockedRegionPolicyId: 72,
        },
        { id: ++this.#lastId, templateName: '작성 중', isMain: false, deliveryCompanyId: 0 },
      ],
      returns: [
        {
          id: ++this.#lastId,
          templateName: '기본 반품',
          isMain: true,
          groupDeliveryLocationId: locations.at(-1)?.id,
          exchangeReturnTermDescription: '상품 수령일로부터 7일 이내',
        },
      ],
    }
    this.#shops.set(merchantId, shop)
    return shop
  }

  routes(api: Site<Account>, merchantApi: Site<Account>) {
    api.on(`GET ${DELIVERIES}`, (call) => success({ items: this.of(merchantOf(call)).deliveries }))
    api.on(`POST ${DELIVERIES}`, (call) => {
      const { body } = call
      const isCourier = couriers.some(({ id }) => id === body.deliveryCompanyId)
      const isPolicy = policies.some(({ policyId }) => policyId === body.deliveryBlockedRegionPolicyId)
      if (!isText(body.templateName) || !isCourier || !isPolicy || !Number.isInteger(body.deliveryFee)) {
        throw refuse('INVALID_TEMPLATE', '배송비 양식을 확인해 주세요.')
      }
      this.of(merchantOf(call)).deliveries.push({ ...body, id: ++this.#lastId })
      return success(null)
    })

    api.on(`GET ${RETURNS}`, (call) => success({ items: this.of(merchantOf(call)).returns }))
    api.on(`POST ${RETURNS}`, (call) => {
      const { body } = call
      const { locations, returns } = this.of(merchantOf(call))
      const isPlace = locations.some(({ id }) => id === body.groupDeliveryLocationId)
      if (!isText(body.templateName) || !isPlace || !isText(body.exchangeReturnTermDescription)) {
        throw refuse('INVALID_TEMPLATE', '교환반품 양식을 확인해 주세요.')
      }
      returns.push({ ...body, id: ++this.#lastId })
      return success(null)
    })

    api.on(`GET ${API}/v1/shopping-internal/delivery-companies`, (call) => {
      shopOf(call)
      if (call.query.filter !== 'ENABLED') throw refuse('INVALID_PARAMETER', 'filter')
      return success({ items: [{ id: 99, code: '-1', name: '직접 배송' }, ...couriers] })
    })
    api.on(`GET ${API}/v1/shopping-logistics/blocked-region-policies`, (call) => {
      shopOf(call)
      return success({ policies })
    })

    api.on(`GET ${LOCATIONS}/v2`, (call) => {
      const { locations } = this.of(merchantOf(call))
      const { size, nextCursor = '0' } = call.query
      if (size !== String(PAGE)) throw refuse('INVALID_PARAMETER', 'size')
      const end = Number(nextCursor) + PAGE
      const next = this.repeatsCursor ? String(PAGE) : end < locations.length ? String(end) : ''
      return success({ items: locations.slice(Number(nextCursor), end), paging: { nextCursor: next } })
    })
    api.on(`POST ${LOCATIONS}`, (call) => {
      const { zipCode, address, detailAddress } = call.body
      if (![zipCode, address, detailAddress].every(isText)) {
        throw refuse('INVALID_ADDRESS', '주소를 확인해 주세요.')
      }
      const { locations } = this.of(merchantOf(call))
      locations.unshift({ id: ++this.#lastId, address: [address, detailAddress].join(' ') })
      return success(null)
    })
    merchantApi.on(`GET ${API}/v3/shopping-merchant/address`, (call) => {
      shopOf(call)
      return success(
        placesNamed(call.query.keyword ?? '').map(({ road, zip }) => ({ zipcode: zip, address: road })),
      )
    })
  }
}
