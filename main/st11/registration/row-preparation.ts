import type { St11DeliverySetting } from '../../../shared/account/settings-record'
import type { PreparedProduct } from '../../../shared/products/prepared-product'
import {
  buildSt11BulkRow,
  type St11BulkCells,
  type St11BulkFix,
} from '../../../shared/st11/products/bulk-row'
import { prepareSt11Product } from '../../../shared/st11/products/offer'
import type { StoreSettingsView } from '../../../shared/stores/store-record'
import type { St11Page } from '../center/st11-page'
import {
  type CategoryFacts,
  categoryFacts,
  categoryIn,
  nameRefusal,
  notificationItems,
  recommendedCategory,
} from './requests'

interface St11RowContext {
  store: StoreSettingsView
  /** The seller's name in the shop. */
  nickname: string
  /** A sending time that the form may contain. */
  excelTemplateNo: number
  delivery: St11DeliverySetting
}

type PreparedRow =
  { ok: true; name: string; cells: St11BulkCells; fix: St11BulkFix } | { ok: false; reason: string }

/** Makes rows of the office's form. One object serves a whole run: it asks once about each category. */
export class RowPreparation {
  readonly #facts = new Map<number, CategoryFacts>()
  readonly #notices = new Map<number, { attributeValueCode: string }[]>()

  constructor(private readonly context: St11RowContext) {}

  /** Returns why the product can't be registered, if it can't. Rejects when the office does not answer. */
  async prepareBulkRow(page: Pick<St11Page, 'call'>, product: PreparedProduct): Promise<PreparedRow> {
    const refused = (reason: string) => ({ ok: false, reason }) as const
    const eligibility = prepareSt11Product(product, this.context.store)
    if (!eligibility.ok) return refused(eligibility.reason)
    const { name } = eligibility
    const categoryId =
      categoryIn(product.st11?.category.id) ?? (await recommendedCategory(page, product.title))
    if (categoryId === undefined) return refused('카테고리를 추천받지 못했습니다')
    const facts = this.#facts.get(categoryId) ?? (await categoryFacts(page, categoryId))
    this.#facts.set(categoryId, facts)
    const refusal = facts.refusal ?? (await nameRefusal(page, name, facts.middleCategory))
    if (refusal !== undefined) return refused(refusal)
    const items = this.#notices.get(categoryId) ?? (await notificationItems(page, categoryId))
    this.#notices.set(categoryId, items)
    const row = buildSt11BulkRow({
      ...this.context,
      product,
      name,
      categoryId,
      notificationItems: items,
    })
    return row.ok ? { ...row, name } : row
  }
}
