import type { NaverAddressesSetting } from '../../../shared/account/settings-record'
import type { Fields, SaveBody } from '../../../shared/products/center/center-form'
import type { ClaimAddressSelection } from '../../../shared/smartstore/address-rules'
import { isRecord, recordOf } from '../../../shared/base/checks'
import { failedChange } from '../../market/failed-change'
import type { DeleteProductRow } from '../../market/products/deletion'
import { loadClaimAddressSelection } from '../center/addresses'
import { type CenterPage, CenterRequestError, refusalIn } from '../center/center-page'
import type { WithCenterSession } from '../center/center-session'
import { findByCodes } from './find-by-codes'
import { forms } from './product-forms'
import { categoryAttributes } from './register-center'

const CONVERT = '/api/v2/editor/convert?editorType=NONE'

/** What completing a registered product asks the center, in one batch. */
export interface EnrichmentPort {
  /** Finds the store's own products by the supplier's codes. */
  findByCodes: (itemKeys: readonly string[]) => Promise<DeleteProductRow[]>
  /** Everything that the center's edit screen has of the product. */
  readForm: (originProductNo: string) => Promise<unknown>
  attributes: (categoryId: string) => Promise<readonly Fields[]>
  /**
   * Converts a plain detail page for the center's editor. Resolves with the reason when the center does not want to.
   */
  convert: (html: string) => Promise<{ document: unknown } | { refusal: string }>
  save: (body: SaveBody) => Promise<unknown>
  /** The store's chosen addresses in the format of its products. Undefined without a choice. */
  addresses: (
    accountNo: unknown,
    choice: NaverAddressesSetting | undefined,
  ) => Promise<ClaimAddressSelection | undefined>
}

export type WithEnrichmentCenter = <Result>(
  storeId: string,
  work: (run: <Done>(task: (port: EnrichmentPort) => Promise<Done>) => Promise<Done>) => Promise<Result>,
) => Promise<Result>

export const enrichmentCenters =
  (withCenterSession: WithCenterSession): WithEnrichmentCenter =>
  (storeId, work) =>
    withCenterSession(storeId, ({ accountId, run }) =>
      work((task) => run((page) => task(enrichmentPort(page, accountId)))),
    )

/** In another store of the account, which a person may have chosen in the open center, the product is not gone. */
async function inOwnStore<Answer>(page: CenterPage, answer: Promise<Answer>): Promise<Answer> {
  try {
    return await answer
  } catch (error) {
    if (error instanceof CenterRequestError && error.status === 404) await page.assertOwnStore()
    throw error
  }
}

const enrichmentPort = (page: CenterPage, accountId: string): EnrichmentPort => ({
  findByCodes: (itemKeys) => findByCodes(page, accountId, itemKeys),
  readForm: (originProductNo) => inOwnStore(page, page.centerCall(forms.call('readForm', originProductNo))),
  attributes: (categoryId) => categoryAttributes(page, categoryId),

  async convert(body) {
    const headers = { 'content-type': 'application/json;charset=utf-8' }
    const converted = await page.exchange(CONVERT, { method: 'POST', headers, body })
    if (!converted.ok) {
      const error = refusalIn(converted)
      if (failedChange(error) !== 'refused') throw error
      return { refusal: `센터가 상세설명 SmartEditor ONE 변환을 거절해 HTML로 둡니다 (${error.message})` }
    }
    const answer = documentIn(converted.text)
    return answer === undefined
      ? { refusal: '센터가 상세설명 SmartEditor ONE 변환 문서를 주지 않아 HTML로 둡니다' }
      : { document: answer }
  },

  save: (body) => inOwnStore(page, page.centerCall(forms.call('saveForm', body), { sendOnce: true })),

  addresses: (accountNo, choice) =>
    loadClaimAddressSelection(page.request, page.store.storeId, accountNo, choice),
})

/** Returns the whole answer when it holds a document with content. */
function documentIn(text: string): unknown {
  let answer: unknown
  try {
    answer = JSON.parse(text)
  } catch {
    return undefined
  }
  const { components } = recordOf(recordOf(answer).document)
  return isRecord(answer) && Array.isArray(components) && components.length > 0 ? answer : undefined
}
