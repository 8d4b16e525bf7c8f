import { normalizeTossTemplatesSetting } from '../../../shared/account/center-setup'
import type {
  AppSettings,
  AppSettingsPatch,
  TossTemplatesSetting,
} from '../../../shared/account/settings-record'
import { entryOf } from '../../../shared/stores/per-store'
import { textOf } from '../../../shared/orders/reading/values'
import type { TossRegistrationTemplates } from '../../../shared/toss/registration/payload'
import { tossDeliveryBody, tossDeliveryInput, tossReturnInput } from '../../../shared/toss/template-inputs'
import {
  checkTossSelection,
  chosenTossTemplates,
  NO_TOSS_TEMPLATES,
  rowsIn,
  tossTemplatesView,
} from '../../../shared/toss/template-rules'
import type { TossAddressRow, TossTemplateFormOptions } from '../../../shared/toss/templates'
import type { Clock } from '../../base/clock'
import { StoreSetupError } from '../../market/products/registration/registration'
import type { TossCenter } from '../center/toss-center'
import { Creation } from './creation'
import {
  DELIVERY_TEMPLATES,
  deliveryCompanies,
  deliveryTemplates,
  type Page,
  readTemplates,
  regionPolicies,
  RETURN_LOCATIONS,
  RETURN_TEMPLATES,
  returnLocations,
  returnTemplates,
} from './template-requests'

interface TossTemplatesDeps {
  clock: Pick<Clock, 'sleep'>
  center: Pick<TossCenter, 'orders'>
  getSettings: () => AppSettings
  setSettings: (patch: AppSettingsPatch) => unknown
}

const setupMissing = (reason: string) =>
  new StoreSetupError('TOSS_TEMPLATE_INVALID', reason, '스토어 설정의 토스 배송·반품 양식에서 확인하세요.')

/** Goods that the seller brings, without a courier. */
const NO_COURIER = '-1'

/**
 * What the seller's center says of the delivery and the return of goods, and which of it each store uses for new
 * products. Only the choice is saved here.
 */
export class TossTemplates {
  /** By store: the new place for returned goods whose template failed. Trying again must not make it twice. */
  readonly #unusedPlaces = new Map<string, { address: string; id: number }>()

  constructor(private readonly deps: TossTemplatesDeps) {}

  readonly tossTemplates = (storeId: string) =>
    this.#work(storeId, '배송·반품 양식 조회', async (page) =>
      tossTemplatesView(await readTemplates(page), this.#choice(storeId)),
    )

  /** Throws an error with a message for the seller when the choice is invalid. Without any id the store has none. */
  readonly saveTossTemplates = (storeId: string, selection: unknown): TossTemplatesSetting => {
    checkTossSelection(selection)
    const chosen = normalizeTossTemplatesSetting(selection) ?? {}
    // Without a wait between reading and writing, so that no other store's choice is lost.
    const { tossTemplates } = this.deps.getSettings()
    this.deps.setSettings({ tossTemplates: { ...tossTemplates, [storeId]: chosen } })
    return chosen
  }

  readonly searchTossAddress = async (storeId: string, keyword: string): Promise<TossAddressRow[]> => {
    const words = keyword.trim()
    if (words === '') return []
    const search = new URLSearchParams({ keyword: words })
    const rows = await this.#work(storeId, '주소 검색', (page) =>
      page.call(`/v3/shopping-merchant/address?${search}`, { host: 'merchant' }),
    )
    return rowsIn(rows).map(({ zipcode, address }) => ({
      zipcode: textOf(zipcode),
      address: textOf(address),
    }))
  }

  readonly tossTemplateFormOptions = (storeId: string): Promise<TossTemplateFormOptions> =>
    this.#work(storeId, '양식 설정 옵션 조회', async (page) => ({
      deliveryCompanies: (await deliveryCompanies(page)).filter(({ code }) => code !== NO_COURIER),
      blockedRegionPolicies: await regionPolicies(page),
      existingReturnLocations: (await returnLocations(page)).filter(({ address }) => address !== ''),
    }))

  /** Makes a template in the center, and the store use it. */
  readonly createTossDeliveryTemplate = async (storeId: string, given: unknown) => {
    const input = tossDeliveryInput(given)
    return this.#work(storeId, '새 배송비 양식 만들기', (page) =>
      new Creation({ ...this.deps, page, storeId, name: '배송비 양식' }).run(async ({ make }) => {
        const body = tossDeliveryBody(input, await regionPolicies(page))
        const deliveryTemplateId = await make({
          name: '배송비 양식',
          path: DELIVERY_TEMPLATES,
          body,
          list: () => deliveryTemplates(page),
        })
        this.#choose(storeId, { deliveryTemplateId })
        return { deliveryTemplateId }
      }),
    )
  }

  /** The same for the return of goods, maybe to a new place. */
  readonly createTossReturnTemplate = async (storeId: string, given: unknown) => {
    const { returnLocation, ...input } = tossReturnInput(given)
    return this.#work(storeId, '새 교환반품 양식 만들기', (page) =>
      new Creation({ ...this.deps, page, storeId, name: '교환반품 양식' }).run(async ({ make }) => {
        const address = JSON.stringify(returnLocation)
        const unused = this.#unusedPlaces.get(storeId)
        const isThere = async () => (await returnLocations(page)).some(({ id }) => id === unused?.id)
        const returnLocationId =
          'existingId' in returnLocation
            ? returnLocation.existingId
            : unused?.address === address && (await isThere())
              ? unused.id
              : await make({
                  name: '반품지',
                  path: RETURN_LOCATIONS,
                  body: { ...returnLocation, isMain: input.makeMain },
                  list: () => returnLocations(page),
                })
        this.#unusedPlaces.set(storeId, { address, id: returnLocationId })
        const exchangeRefundTemplateId = await make({
          name: '교환반품 양식',
          path: RETURN_TEMPLATES,
          body: {
            templateName: input.name,
            groupDeliveryLocationId: returnLocationId,
            exchangeReturnTermDescription: input.applicationTerm,
            refundOneWayDeliveryFee: input.refundFee,
            exchangeRoundTripDeliveryFee: input.exchangeFee,
            isMain: input.makeMain,
            isReturnRequired: true,
          },
          list: () => returnTemplates(page),
        })
        this.#unusedPlaces.delete(storeId)
        this.#choose(storeId, { exchangeRefundTemplateId })
        return { exchangeRefundTemplateId, returnLocationId }
      }),
    )
  }

  /** Throws a `StoreSetupError` when the store has not chosen both templates. */
  requireChoice(storeId: string) {
    const { deliveryTemplateId, exchangeRefundTemplateId } = this.#choice(storeId) ?? {}
    if (deliveryTemplateId === undefined || exchangeRefundTemplateId === undefined) {
      throw setupMissing(NO_TOSS_TEMPLATES)
    }
  }

  /** What new products get from the store's templates. Throws a `StoreSetupError` when the center can't serve them. */
  async forProducts(page: Page, storeId: string): Promise<TossRegistrationTemplates> {
    const choice = this.#choice(storeId)
    const raw = await readTemplates(page, choice?.exchangeRefundTemplateId)
    const chosen = chosenTossTemplates(raw, choice)
    if (typeof chosen === 'string') throw setupMissing(chosen)
    return chosen
  }

  #choice(storeId: string): TossTemplatesSetting | undefined {
    return entryOf(this.deps.getSettings().tossTemplates, storeId)
  }

  /** Keeps the choice of the other kind. */
  #choose(storeId: string, chosen: TossTemplatesSetting) {
    this.saveTossTemplates(storeId, { ...this.#choice(storeId), ...chosen })
  }

  #work<Answer>(storeId: string, label: string, work: (page: Page) => Promise<Answer>): Promise<Answer> {
    return this.deps.center.orders.work(storeId, { label, priority: 'order' }, work)
  }
}
