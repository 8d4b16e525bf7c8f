import { existsSync } from 'node:fs'
import { dirname } from 'node:path'
import { HOUR } from '../../../shared/base/time'
import type { MarketContext } from '../../market/market'
import type { MarketProducts } from '../../market/products/market-products'
import type { WithPreparationCenter } from '../../market/products/preparation'
import type { WithCenterSession } from '../center/center-session'
import { enrichmentCenters } from '../products/enrichment-center'
import { registerCenters } from '../products/register-center'
import { buildRegisterWorkbook, isCenterForm } from '../products/register-workbook'
import type { SmartstoreSession } from '../session'
import { categoryNames } from './category-names'
import { ProductEnrichments } from './enrichment'
import { enrichmentQueue, sentProducts } from './enrichment-queue'
import { ForbiddenWords } from './forbidden-words'
import { preparationCenters } from './preparation-center'
import { SmartstoreRegistration } from './smartstore-registration'

export interface RegistrationOptions extends MarketContext {
  withCenterSession: WithCenterSession
  session: Pick<SmartstoreSession, 'invalidateLoginChecks' | 'checkStatus'>
  /** Taken where the seller has not put the center's own form into the data folder. */
  templateForm: string
  /** The names of SmartStore's categories. */
  categoryList: string
  /** Also takes a form that only stand-ins do. */
  madeUpForm?: boolean
}

interface OpenedRegistration {
  products: Pick<MarketProducts, 'registration' | 'filling'>
  withPreparationCenter: WithPreparationCenter
}

/** Registers products on SmartStore, and completes them. */
export function makeSmartstoreRegistration(options: RegistrationOptions): OpenedRegistration {
  const { clock, file, api, session, withCenterSession, templateForm, madeUpForm = false } = options
  const enrichments = new ProductEnrichments({
    ...options,
    queue: enrichmentQueue({ folder: file('product-enrich'), clock }),
    sent: sentProducts({ folder: file('product-sent'), clock }),
    records: options.registrations,
    withCenter: enrichmentCenters(withCenterSession),
    async isLoggedIn(storeId) {
      session.invalidateLoginChecks()
      return (await session.checkStatus(storeId)).state === 'logged-in'
    },
  })
  // The seller gets it in the seller center. It is not ours to ship.
  const ownForm = file('naver-bulk-register.xlsx')
  const form = () => (existsSync(ownForm) ? ownForm : templateForm)
  const hasForm = async () => madeUpForm || isCenterForm(form())
  const withCenter = registerCenters(withCenterSession, clock)
  return {
    withPreparationCenter: preparationCenters(withCenter),
    products: {
      registration: new SmartstoreRegistration({
        ...options,
        withCenter,
        hasForm,
        formFolder: dirname(ownForm),
        buildWorkbook: (rows) => buildRegisterWorkbook(rows, form()),
        forbiddenWords: new ForbiddenWords({ clock, api }),
        categoryName: categoryNames(options.categoryList),
        enrichments,
      }),
      filling: {
        every: HOUR,
        mostProducts: 500,
        capacity: (storeId) => withCenter(storeId, (center) => center.run((port) => port.capacity())),
        pendingCodes: options.pendingProductPreparation,
        unfinished: { has: enrichments.isUnfinished, complete: enrichments.resumeProductEnrichment },
      },
    },
  }
}
