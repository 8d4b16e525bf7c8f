/*
 * Answers what a seller's form needs before a product is registered, from category search and
 * proposals to notices and banned words, and then accepts the product itself. The last step
 * repeats the checks on words, pictures and notices, so a form that skipped the earlier requests
 * is still held to the same rules. Pictures must be known to the storage and return places to the
 * shop's templates. An accepted form goes to the book, which starts its inspection, and its time
 * counts towards the limit per shop.
 */
import { MINUTE } from '../../../shared/base/time'
import type { Site } from '../../server'
import type { Account } from '../accounts'
import { refuse, shopOf, success } from '../envelope'
import { categories, type Category, categoryOf, inferredCategory } from '../products/categories'
import { mistakeIn } from '../products/mistakes'
import type { ProductForm } from '../products/product'
import type { ProductBook } from '../products/product-book'
import { merchantOf } from '../products/routes'
import type { PictureStorage } from './storage'
import { policies, type Templates } from './templates'

const API = '/api-public'
const PRODUCTS = `${API}/v2/shopping-internal/products`
const V1_CATEGORIES = `${API}/v1/shopping-internal/products/categories`

/**
 * The keys are the codes that `noticesOf` returns. The number of titles is also the number of
 * entries a form must bring, such as four for `ETC_GOODS`.
 */
const notices = new Map([
  ['WEAR', ['소재', '치수', '세탁방법']],
  ['KITCHEN', ['품명 및 모델명', '재질', '구성품']],
  ['ETC_GOODS', ['품명 및 모델명', '제조국', '제조자', 'A/S 책임자와 전화번호']],
])

interface RegistrationDeps {
  book: ProductBook
  storage: PictureStorage
  templates: Templates
}

/** What the center's form for a new product asks for, and its last button. */
export class Registration {
  /**
   * Entries must be in lower case, because the text is lowered before the comparison and the words
   * are not.
   */
  readonly banishedWords = ['최저가', '정품보장', 'best']
  /** More than these at once are taken for the work of a robot. */
  mostPerMinute = 10
  /** What Toss proposes for products by words of their names, before anything else. */
  readonly proposals = new Map<string, number | null>()

  constructor(private readonly deps: RegistrationDeps) {}

  routes(api: Site<Account>) {
    const { book, storage, templates } = this.deps
    // Times of accepted registrations by merchant id. Each call of `routes` starts with an empty
    // map.
    const created = new Map<string, number[]>()

    api.on(`GET ${PRODUCTS}/categories/path`, (call) => {
      shopOf(call)
      const category = categoryOf(call.query.id)
      if (category === undefined || call.query.versionFilter !== 'V2') {
        throw refuse('CATEGORY_NOT_FOUND', '존재하지 않는 카테고리입니다.')
      }
      return success({ items: pathOf(category) })
    })
    api.on(`GET ${PRODUCTS}/categories/search`, (call) => {
      shopOf(call)
      const { query = '', pageSize } = call.query
      // One matching level of the path is enough, and an empty query matches each category that
      // has a name.
      const found = categories.filter(({ names }) => names.some((name) => name.includes(query)))
      return success({
        results: found.slice(0, Number(pageSize)).map(({ id, names, isHide = false }) => ({
          id,
          isLeaf: true,
          isHide,
          categoryPath: names.join('>'),
        })),
      })
    })
    api.on(`POST ${V1_CATEGORIES}/inference`, (call) => {
      shopOf(call)
      const { productName, imageUrl } = call.body
      if (typeof productName !== 'string' || typeof imageUrl !== 'string' || !storage.has(imageUrl)) {
        throw refuse('INVALID_PARAMETER', 'imageUrl')
      }
      // The map keeps the order of insertion, so if several words occur in the name, the one
      // entered first wins.
      const proposed = [...this.proposals].find(([word]) => productName.includes(word))
      // Tests for the entry and not for its value: a word set to null means no proposal at all and
      // must not fall back to the inferred category.
      const id = proposed ? proposed[1] : inferredCategory(productName)?.id
      return success(id ? { categoryId: id } : {})
    })

    api.on(`GET ${V1_CATEGORIES}/:id/notice-categories`, (call) => {
      shopOf(call)
      return success({ items: noticesOf(call.params.id).map((categoryCode) => ({ categoryCode })) })
    })
    api.on(`GET ${API}/v2/shopping-internal/notices`, (call) => {
      shopOf(call)
      const titles = notices.get(call.query.categoryCode ?? '')
      if (titles === undefined) throw refuse('INVALID_PARAMETER', 'categoryCode')
      return success({ items: titles.map((title, index) => ({ id: index + 1, title })) })
    })
    api.on(`POST ${API}/v3/shopping-internal/banish-words/check`, (call) => {
      shopOf(call)
      const { type, content } = call.body
      if (type !== 'PRODUCT' || typeof content !== 'string') throw refuse('INVALID_PARAMETER', 'content')
      return success({ matchedBanishWords: this.#banishedIn(content).map((word) => ({ word })) })
    })

    api.on<ProductForm>(`POST ${PRODUCTS}`, (call) => {
      const merchantId = merchantOf(call)
      // A sliding window: only registrations less than a minute old count. With a limit of ten,
      // the eleventh is refused until the oldest of them is a minute old.
      const recent = (created.get(merchantId) ?? []).filter((time) => time > call.time - MINUTE)
      if (recent.length >= this.mostPerMinute) {
        throw refuse('TEMPORARY_ERROR', '잠시 후 다시 시도해 주세요.')
      }
      // The general check comes first, since the second one reads nested parts of the form without
      // testing that they exist.
      const mistake = mistakeIn(call.body) ?? this.#mistakeIn(call.body, templates.of(merchantId).locations)
      if (mistake !== undefined) throw refuse('INVALID_PRODUCT', mistake)
      // Comes after the checks, so refused forms do not use up the limit. Storing `recent` also
      // drops the times that have expired.
      created.set(merchantId, [...recent, call.time])
      // The answer carries no id; the new product has to be looked up in the list.
      book.create(merchantId, call.body, call.time)
      return success(null)
    })
  }

  /**
   * Finds parts of words as well, so `Bestseller` matches `best`. An arrow function in a field
   * keeps `this` bound to the instance.
   */
  #banishedIn = (text: string) => this.banishedWords.filter((word) => text.toLowerCase().includes(word))

  #mistakeIn(form: ProductForm, locations: readonly { id: number }[]): string | undefined {
    const { productName, searchTags, productThumbnails, deliveryPolicy, exchangeReturnPolicy } = form
    const { mandatoryNoticeCode, mandatoryNoticeItems } = form.productMandatoryNotice
    // The notice must be one that the category allows and have as many entries as it has titles;
    // what the entries say is not compared. A `KITCHEN` notice needs three, and is wrong for a
    // category outside the kitchen.
    const isNoticed =
      noticesOf(form.leafCategoryId).includes(mandatoryNoticeCode) &&
      mandatoryNoticeItems.length === notices.get(mandatoryNoticeCode)?.length
    // Each pair holds whether a rule is kept and what to say if not. All conditions are worked out
    // first, then the first broken one in this order is reported.
    const checks: [boolean, string][] = [
      [
        [productName, ...searchTags].every((text) => this.#banishedIn(text).length === 0),
        '금칙어가 있습니다.',
      ],
      [
        productThumbnails.every(({ productThumbnailUrl: url }) => this.deps.storage.has(url)),
        '업로드한 이미지만 사용할 수 있습니다.',
      ],
      [
        policies.some(({ policyId }) => policyId === deliveryPolicy.deliveryBlockedRegionPolicyId),
        '배송 불가 지역 정책을 선택해 주세요.',
      ],
      [
        locations.some(({ id }) => id === exchangeReturnPolicy.exchangeRefundLocationId),
        '반품지를 선택해 주세요.',
      ],
      [isNoticed, '상품정보제공고시를 입력해 주세요.'],
      [searchTags.length <= 10, '검색 태그를 확인해 주세요.'],
    ]
    return checks.find(([isRight]) => !isRight)?.[1]
  }
}

/**
 * Only the leaf has a real id; the levels above get one made from it. For leaf 90202 with three
 * names the ids are 902020, 902021 and 90202. The hidden and adult marks apply to the leaf alone.
 */
const pathOf = ({ id, names, isHide = false, isAdult = false }: Category) =>
  names.map((name, index) => {
    const isLeaf = index === names.length - 1
    return {
      id: isLeaf ? id : id * 10 + index,
      name,
      isLeaf,
      isHide: isLeaf && isHide,
      policy: { isAdultOnlyCategoryTarget: isLeaf && isAdult },
    }
  })

/** Clothes and kitchen goods are declared as such, or like any goods. */
function noticesOf(categoryId: unknown): string[] {
  // An unknown category yields an empty text and so falls through to `ETC_GOODS`.
  const names = categoryOf(categoryId)?.names.join() ?? ''
  if (names.includes('패션잡화')) return ['WEAR']
  return names.includes('주방') ? ['KITCHEN', 'ETC_GOODS'] : ['ETC_GOODS']
}
