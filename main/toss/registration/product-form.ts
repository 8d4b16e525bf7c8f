import { recordOf } from '../../../shared/base/checks'
import { textOf } from '../../../shared/orders/reading/values'
import type { PreparedProduct } from '../../../shared/products/prepared-product'
import { StoreSettingMissingError } from '../../../shared/products/register-settings'
import type { StoreSettingsView } from '../../../shared/stores/store-record'
import type { TossOptionTemplate } from '../../../shared/toss/options/option-template'
import { escapePattern } from '../../../shared/toss/options/option-values'
import {
  buildTossPayload,
  prepareTossProduct,
  type TossCreateBody,
  type TossRegistrationTemplates,
} from '../../../shared/toss/registration/payload'
import { buildNoticeItems, type NoticeItem, pickNoticeCode } from '../../../shared/toss/registration/words'
import { rowsIn } from '../../../shared/toss/template-rules'
import type { KovelaApi } from '../../account/kovela-api'
import { CodedError } from '../../base/errors'
import { refusal } from '../../market/products/registration/registration'
import type { TossPage } from '../center/toss-page'
import { fetchTossTemplate } from '../products/product-requests'
import type { TossTemplates } from '../templates/toss-templates'
import type { CategoryChoice } from './category-choice'
import type { ProductPictures } from './product-pictures'

export interface FormDeps {
  api: Pick<KovelaApi, 'forbiddenWords'>
  pictures: Pick<ProductPictures, 'prepare'>
  templates: Pick<TossTemplates, 'forProducts'>
  categories: Pick<CategoryChoice, 'choose'>
}

export interface FilledForm {
  body: TossCreateBody
  categoryId: number
  /** The product's category at the marketplace that it was prepared for. */
  sourcePath?: string
}

type Page = Pick<TossPage, 'call' | 'evaluate' | 'meanwhile' | 'merchantId'>

/** The center's form for new products. One object serves a whole run: it reads once what several products need. */
export class ProductForm {
  readonly #options = new Map<number, TossOptionTemplate>()
  readonly #notices = new Map<string, NoticeItem[]>()

  private constructor(
    private readonly deps: FormDeps,
    private readonly store: StoreSettingsView,
    private readonly templates: TossRegistrationTemplates,
    private readonly forbiddenWords: readonly string[],
  ) {}

  /** Rejects with a `StoreSetupError` when the store's templates can't serve new products. */
  static async open(deps: FormDeps, page: Page, store: StoreSettingsView): Promise<ProductForm> {
    const templates = await deps.templates.forProducts(page, store.storeId)
    const { words } = await page.meanwhile(deps.api.forbiddenWords())
    return new ProductForm(deps, store, templates, words)
  }

  /** Prepares all that Toss wants of a product, its pictures included, and registers nothing yet. */
  async fill(page: Page, product: PreparedProduct, forced?: number): Promise<FilledForm> {
    const { store, deps } = this
    const prepared = prepareTossProduct(product, store, this.forbiddenWords)
    if (!prepared.ok) {
      throw prepared.scope === 'store'
        ? new StoreSettingMissingError(prepared.reason)
        : refusal(prepared.reason)
    }
    const { thumbnails, detailHtml } = await deps.pictures.prepare(page, product, store)
    const [thumbnail = ''] = thumbnails
    const wanted = { product, name: prepared.name, thumbnail, forced }
    const { categoryId, sourcePath } = await deps.categories.choose(page, wanted)
    const payload = buildTossPayload({
      ...this.templates,
      product,
      store,
      categoryId,
      thumbnails,
      detailHtml,
      template: await this.#optionsOf(page, categoryId),
      notice: await this.#noticeOf(page, categoryId),
      name: await allowedName(page, prepared.name),
      tags: await allowedTags(page, prepared.tags),
    })
    if (!payload.ok) throw refusal(payload.reason)
    return { body: payload.body, categoryId, ...(sourcePath !== undefined && { sourcePath }) }
  }

  async #optionsOf(page: Page, categoryId: number): Promise<TossOptionTemplate> {
    const template = this.#options.get(categoryId) ?? (await fetchTossTemplate(page, categoryId))
    this.#options.set(categoryId, template)
    return template
  }

  async #noticeOf(page: Page, categoryId: number) {
    const path = `/v1/shopping-internal/products/categories/${categoryId}/notice-categories`
    const allowed = rowsIn(recordOf(await page.call(path)).items).flatMap(
      ({ categoryCode }) => textOf(categoryCode) || [],
    )
    const code = allowed.length > 0 ? pickNoticeCode(allowed) : undefined
    if (code === undefined) throw refusal('토스 상품정보제공고시를 정하지 못했습니다')
    const items = this.#notices.get(code) ?? (await noticeItems(page, code))
    this.#notices.set(code, items)
    return { code, items }
  }
}

async function noticeItems(page: Page, categoryCode: string): Promise<NoticeItem[]> {
  const search = new URLSearchParams({ categoryCode })
  const { items } = recordOf(await page.call(`/v2/shopping-internal/notices?${search}`))
  const rows = rowsIn(items)
  // Toss would refuse all products of the run for want of them.
  if (rows.length === 0) {
    throw new CodedError('TOSS_NOTICE', '토스 상품정보제공고시 항목을 읽지 못했습니다', { cls: 'upstream' })
  }
  return buildNoticeItems(rows.map(({ id }) => ({ id: Number(id) })))
}

/** The words in a text that Toss doesn't allow. */
async function banishedIn(page: Page, content: string): Promise<string[]> {
  const { matchedBanishWords } = recordOf(
    await page.call('/v3/shopping-internal/banish-words/check', {
      method: 'POST',
      body: { type: 'PRODUCT', content },
      reads: true,
    }),
  )
  const wordOf = (match: unknown) => {
    const { word, banishWord } = recordOf(match)
    return textOf(match) || textOf(word) || textOf(banishWord)
  }
  return Array.isArray(matchedBanishWords) ? matchedBanishWords.map(wordOf).filter(Boolean) : []
}

async function allowedName(page: Page, name: string): Promise<string> {
  const banished = await banishedIn(page, name)
  if (banished.length === 0) return name
  // Toss names them in its own spelling: "best" for "BEST".
  const rest = banished.reduce(
    (text, word) => text.replaceAll(new RegExp(escapePattern(word), 'gi'), ''),
    name,
  )
  const clean = rest.replaceAll(/\s+/g, ' ').trim()
  if (clean !== '' && (await banishedIn(page, clean)).length === 0) return clean
  throw refusal('토스 상품명에 금칙어가 포함되어 있습니다')
}

async function allowedTags(page: Page, tags: readonly string[]): Promise<string[]> {
  // Most products have no such tag, which one question tells.
  if (tags.length === 0 || (await banishedIn(page, tags.join('\n'))).length === 0) return [...tags]
  const allowed: string[] = []
  for (const tag of tags) {
    if ((await banishedIn(page, tag)).length === 0) allowed.push(tag)
  }
  return allowed
}
