/*
 * Lets the stores draw, look up, add and suspend products, passes chats to the language model and
 * tells where the index of tags is. The routes and `followSupplier` work on the same mutable pool,
 * so a change by one shows in the next answer of another. A product can be drawn at random only
 * while its status is 'valid', but a lookup by id returns it in any status.
 */
import { json, noContent } from '../server'
import { type BackendSite, accountOf, refusal } from './account'
import type { LanguageModel } from './language-model'
import type { SupplierItem } from './notifications'
import { SEARCH_HOST, type tagIndex } from './tag-index'

/** A product that the maker's product selection offers to the stores. */
export interface PoolProduct extends Record<string, unknown> {
  productId: string
  title: string
  price: number
  status: string
}

export interface ProductPool {
  products: PoolProduct[]
  forbiddenWords: string[]
  model: LanguageModel
  tags: ReturnType<typeof tagIndex>
}

/** Brings a product of the pool up to date. One that a marketplace has stopped stays as it is. */
export function followSupplier(pool: ProductPool, itemKey: string, item: SupplierItem, updatedAt: number) {
  const product = pool.products.find(({ productId }) => productId === itemKey)
  // A product that has become 'invalid' takes no more updates, whether a suspension or the
  // supplier's own status made it so. A later restock does not bring it back.
  if (product === undefined || !['valid', 'outofstock'].includes(product.status)) return
  const options = item.options.map((option) => ({ ...option, key: String(option.key) }))
  Object.assign(product, { price: item.price, options, status: statusOf(item.status), updatedAt })
}

/**
 * Any status besides the two named ones ends up as 'invalid'.
 */
const statusOf = (status: string) =>
  status === 'available' ? 'valid' : status === 'soldout' ? 'outofstock' : 'invalid'

/**
 * Measured against the bytes of the whole request body, not the product alone: 300 * 1024 is
 * 307,200 bytes.
 */
const LARGEST = 300 * 1024
const MOST_AT_ONCE = 100

const tooMany = () => refusal(400, 'PRODUCT_LIMIT', `상품은 ${MOST_AT_ONCE}개까지 조회할 수 있습니다.`)

export function productRoutes(site: BackendSite, pool: ProductPool) {
  site.on('GET /products/random', (call) => {
    accountOf(call)
    // Negated so that a missing count, which becomes NaN, is refused too.
    if (!(Number(call.query.count) <= MOST_AT_ONCE)) throw tooMany()
    const valid = pool.products.filter(({ status }) => status === 'valid')
    // Each product gets its random place once, before the sort. A comparator that drew new numbers
    // would contradict itself between comparisons.
    const shuffled = valid
      .map((product) => ({ product, place: Math.random() }))
      .toSorted((a, b) => a.place - b.place)
    return json({ items: shuffled.slice(0, Number(call.query.count)).map(({ product }) => product) })
  })

  site.on('GET /products/forbidden-words', (call) => {
    accountOf(call)
    return json({ words: pool.forbiddenWords })
  })

  site.on('GET /products', (call) => {
    accountOf(call)
    // The set drops repeated ids, so the limit counts distinct ones. Without `ids` it is empty and
    // so is the answer; ids that the pool lacks are just left out.
    const ids = new Set(call.query.ids?.split(','))
    if (ids.size > MOST_AT_ONCE) throw tooMany()
    return json({ items: pool.products.filter(({ productId }) => ids.has(productId)) })
  })

  site.on<{ product: PoolProduct }>('POST /products', (call) => {
    accountOf(call)
    const { product } = call.body
    if (!product?.productId || !product.title || call.bytes.length > LARGEST) {
      throw refusal(400, 'PRODUCT_INVALID', '상품 정보가 올바르지 않습니다.')
    }
    if (pool.products.some(({ productId }) => productId === product.productId)) {
      throw refusal(409, 'PRODUCT_EXISTS', '이미 저장된 상품입니다.')
    }
    const time = Date.now()
    // The times come after the spread, so they replace any that the caller sent.
    pool.products.push({ ...product, createdAt: time, updatedAt: time })
    return noContent()
  })

  site.on('POST /products/:id/suspended', (call) => {
    accountOf(call)
    const product = pool.products.find(({ productId }) => productId === call.params.id)
    // The product stays in the pool, which keeps its id taken for `POST /products`. An unknown id
    // gets the same empty answer.
    if (product) product.status = 'invalid'
    return noContent()
  })

  site.on<{ systemPrompt: string; userContent: string }>('POST /llm/chat', (call) => {
    accountOf(call)
    if (typeof call.body.systemPrompt !== 'string' || typeof call.body.userContent !== 'string') {
      throw refusal(400, 'CHAT_INVALID', '요청 내용을 확인하세요.')
    }
    return json({ result: pool.model.answer(call.body) })
  })

  site.on('GET /config/search', (call) => {
    accountOf(call)
    // Reads the key at each call, because an event of the index can replace it.
    return json({ host: `https://${SEARCH_HOST}`, manutagIndex: 'manutags', key: pool.tags.key })
  })
}
