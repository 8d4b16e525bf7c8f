import { recordOf } from '../../../shared/base/checks'
import { SECOND } from '../../../shared/base/time'
import { textOf } from '../../../shared/orders/reading/values'
import type { PreparedProduct } from '../../../shared/products/prepared-product'
import { type CategoryRules, wordsIn } from '../../../shared/toss/registration/category'
import { buildVerifyPrompt, pickVerifiedLeaf } from '../../../shared/toss/registration/category-prompts'
import { leafOf, SEPARATOR, type TossLeaf } from '../../../shared/toss/registration/category-tables'
import { sourcePathOf, TOSS_BOOK_EXCLUDED } from '../../../shared/toss/registration/payload'
import { rowsIn } from '../../../shared/toss/template-rules'
import type { KovelaApi } from '../../account/kovela-api'
import { type Clock, withDeadline } from '../../base/clock'
import { CodedError } from '../../base/errors'
import { classifyError } from '../../diagnostics/classify'
import { refusal } from '../../market/products/registration/registration'
import type { TossPage } from '../center/toss-page'
import { isLimited } from './limits'

const CATEGORIES = '/v2/shopping-internal/products/categories'
const ADULT_EXCLUDED = '성인 전용 토스 카테고리 상품은 등록할 수 없습니다'
const MOST_SEARCHES = 6
const MODEL_LIMIT_MS = 8 * SECOND
const SYSTEM =
  '상품 카테고리를 판단합니다. 응답은 {"categoryId": 숫자 또는 "NONE"} JSON 객체 하나만 짧게 출력하세요.'

type Page = Pick<TossPage, 'call' | 'meanwhile'>

/** Products of this category are not registered at Toss at all. */
class CategoryExcludedError extends CodedError {
  constructor(reason: string) {
    super('TOSS_CATEGORY_EXCLUDED', reason, { cls: 'business' })
  }
}

interface CategoryDeps {
  clock: Clock
  api: Pick<KovelaApi, 'llmChat'>
  categories: CategoryRules
}

interface Wanted {
  product: PreparedProduct
  /** Its name at Toss. */
  name: string
  /** Toss looks at it, too. */
  thumbnail: string
  /** The only category that will do. */
  forced?: number
}

/** Chooses the category of each new product. */
export class CategoryChoice {
  constructor(private readonly deps: CategoryDeps) {}

  async choose(page: Page, { product, name, thumbnail, forced }: Wanted) {
    const { categories } = this.deps
    const known = categories.resolveTossCategory(product)
    const sourcePath = sourcePathOf(product)
    let silence: { error: unknown } | undefined
    const find = async () => {
      if (forced !== undefined) return this.usable(page, forced)
      const approved = known?.source === 'approved' ? await this.usable(page, known.categoryId) : undefined
      if (approved !== undefined) return approved
      const proposed = await this.#proposed(page, name, thumbnail).catch((error: unknown) => {
        if (error instanceof CategoryExcludedError || isLimited(error)) throw error
        silence = { error }
      })
      return (
        proposed ??
        (known && this.usable(page, await this.#verified(page, known.categoryId, product.title, sourcePath)))
      )
    }
    const categoryId = await find()
    // Nothing is wrong with the product when Toss has not answered.
    if (categoryId === undefined && silence && classifyError(silence.error) !== 'business')
      throw silence.error
    if (categoryId === undefined) throw refusal('토스 카테고리를 정하지 못했습니다')
    return { categoryId, ...(sourcePath !== undefined && { sourcePath }) }
  }

  /** Asks the language model, which answers with the number of a category or `NONE`. */
  async ask(page: Pick<Page, 'meanwhile'>, prompt: string): Promise<string> {
    const { clock, api } = this.deps
    const { result } = await page.meanwhile(
      withDeadline(clock, MODEL_LIMIT_MS, () =>
        api.llmChat({ systemPrompt: SYSTEM, userContent: prompt, temperature: 0 }),
      ),
    )
    return textOf(recordOf(result).categoryId) || 'NONE'
  }

  /**
   * Returns the leaf itself, or the one that stands in its place since Toss has moved it. Undefined when there is none.
   * Rejects when no product may be sold there.
   */
  async usable(page: Page, id: number): Promise<number | undefined> {
    const { names, leaf } = await categoryAt(page, id)
    if (leaf !== undefined) return leaf
    const path = this.deps.categories.leafPath(id) ?? names.join(SEPARATOR)
    const name = names.at(-1) || path.split('>').at(-1)?.trim()
    if (!name) return undefined
    const moved = (await leavesNamed(page, name)).find((other) => other.path === spaced(path))
    return moved === undefined || moved.id === id ? undefined : (await categoryAt(page, moved.id)).leaf
  }

  /** Asks the center for categories that the product's own words name. */
  async similar(page: Page, { title }: Pick<PreparedProduct, 'title'>, sourcePath = ''): Promise<TossLeaf[]> {
    // The last words of a path say most.
    const words = new Set([...sourcePath.split('>').toReversed().flatMap(wordsIn), ...wordsIn(title)])
    const found: TossLeaf[] = []
    for (const word of [...words].slice(0, MOST_SEARCHES)) {
      found.push(...(await leavesNamed(page, word)))
    }
    return found
  }

  async #proposed(page: Page, productName: string, imageUrl: string): Promise<number | undefined> {
    const { categoryId } = recordOf(
      await page.call('/v1/shopping-internal/products/categories/inference', {
        method: 'POST',
        body: { productName, imageUrl },
        reads: true,
      }),
    )
    return categoryId ? this.usable(page, Number(categoryId)) : undefined
  }

  /** Lets the language model choose among similar categories. Without an answer ours stays. */
  async #verified(page: Page, categoryId: number, title: string, sourcePath?: string): Promise<number> {
    const { categories } = this.deps
    const question = buildVerifyPrompt(categories, { categoryId, title, sourcePath })
    if (question === undefined) return categoryId
    try {
      const answer = await this.ask(page, question.prompt)
      return pickVerifiedLeaf(categories, answer, { categoryId, title, ...question })
    } catch {
      return categoryId
    }
  }
}

/** `leaf`: its number, if products can be registered there. */
async function categoryAt(page: Pick<Page, 'call'>, id: number) {
  const search = new URLSearchParams({ id: String(id), versionFilter: 'V2' })
  const path = rowsIn(recordOf(await page.call(`${CATEGORIES}/path?${search}`)).items)
  const names = path.map(({ name }) => textOf(name))
  const last = path.at(-1) ?? {}
  if (names[0]?.startsWith('도서')) throw new CategoryExcludedError(TOSS_BOOK_EXCLUDED)
  if (recordOf(last.policy).isAdultOnlyCategoryTarget === true)
    throw new CategoryExcludedError(ADULT_EXCLUDED)
  return { names, leaf: last.isLeaf === true && last.isHide !== true ? Number(last.id) : undefined }
}

/** The leaves for sale that a word finds. */
export async function leavesNamed(page: Pick<Page, 'call'>, query: string): Promise<TossLeaf[]> {
  const search = new URLSearchParams({ query, pageSize: '30' })
  const { results } = recordOf(await page.call(`${CATEGORIES}/search?${search}`))
  return rowsIn(results).flatMap(({ id, isLeaf, isHide, categoryPath }) =>
    isLeaf === true && isHide !== true ? leafOf(Number(id), spaced(textOf(categoryPath))) : [],
  )
}

/** Answers write paths without white space. */
const spaced = (path: string) => path.trim().replaceAll(/\s*>\s*/g, SEPARATOR)
