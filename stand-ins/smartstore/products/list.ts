/*
 * Answers the product search of the center with one page of rows and the total. The request is
 * checked first, then pending work is settled, and only then is the book read, filtered by keyword
 * and status, and cut into a page. The kind of keyword decides the reach: product numbers are
 * looked up in the current store, seller codes in all stores of the account.
 */
import { type Site, json } from '../../server'
import { centerSessionOf, channelOf } from '../center-login'
import { badRequest, holds, sends } from '../demands'
import type { Visitor } from '../sessions'
import { type CenterProduct, productStatuses, stockOf, statusOf } from './product'
import type { ProductBook } from './product-book'
import { fromScreen } from './screens'

/** Deeper the center's lists don't go. */
const DEEPEST_ROW = 10_000
const LARGEST_PAGE = 500
const MOST_KEYWORDS = 500

/**
 * Status and stock come from the form, so a product with options shows the sum of its rows and not
 * the stock field.
 */
const listed = (product: CenterProduct) => {
  const { id, channelNo, accountId, code, category, registeredAt, sales, subscription, form } = product
  return {
    id,
    accountId,
    storefarmChannelProductNo: channelNo,
    productName: form.product.name,
    sellerManagementCode: code,
    productStatusType: statusOf(product),
    salePrice: form.product.salePrice,
    stockQuantity: stockOf(form),
    regDate: new Date(registeredAt).toISOString(),
    wholeCategoryName: category,
    newCumulativeSaleCount: sales,
    subscriptionType: subscription ? 'SUBSCRIPTION' : null,
    channelProductDisplayStatusTypes: [{ channelProductNo: channelNo }],
    singleChannelProducts: [],
  }
}

/**
 * Array.isArray alone would turn unknown into any[]; this guard keeps the elements unknown, so
 * they still have to be checked.
 */
const isList = (value: unknown): value is unknown[] => Array.isArray(value)

/** 상품 조회/수정: the list of products. */
export function productList(center: Site<Visitor>, book: ProductBook, settle: (now: number) => void) {
  center.on('POST /api/products/list/search', (call) => {
    sends(call)
    fromScreen(call, 'main.product.origin-list')
    const { body } = call
    holds(body, {
      productName: '',
      modelName: '',
      manufacturerName: '',
      brandName: '',
      fromDate: '',
      toDate: '',
      searchPeriodType: 'PROD_REG_DAY',
      searchOrderType: 'REG_DATE',
    })
    const { searchKeywordType, searchKeyword, productStatusTypes, channelServiceTypes, page, size } = body
    if (!isList(productStatusTypes) || !isList(channelServiceTypes) || !isList(body.sort)) {
      throw badRequest('검색 조건을 확인해 주세요.')
    }
    if (productStatusTypes.some((status) => !productStatuses.some((known) => known === status))) {
      throw badRequest('productStatusTypes 값을 확인해 주세요.')
    }
    if (typeof page !== 'number' || typeof size !== 'number' || page < 0 || size < 1 || size > LARGEST_PAGE) {
      throw badRequest('page, size 값을 확인해 주세요.')
    }
    // Pages count from 0: with 500 rows each, page 19 ends at row 10,000 and passes, while page 20
    // is refused. The limit is on the page asked for, so total may still be larger.
    if ((page + 1) * size > DEEPEST_ROW) throw badRequest('상품은 10,000건까지 조회할 수 있습니다.')
    if (typeof searchKeyword !== 'string') throw badRequest('검색어를 확인해 주세요.')
    // Empty parts are dropped, so "A,,B" gives two words and an empty text none, which means no
    // keyword filter. Spaces stay part of a word.
    const words = searchKeyword.split(',').filter(Boolean)
    if (words.length > MOST_KEYWORDS) throw badRequest('검색어가 너무 많습니다.')
    settle(call.time)
    const own = book.of(channelOf(call).accountId)
    const statuses = new Set(productStatusTypes)
    // Without statuses the result includes deleted products too, since the book keeps them. The
    // filter runs before the cut, so total counts all matches and not just this page.
    const found = searched().filter((product) => statuses.size === 0 || statuses.has(statusOf(product)))
    return json({
      content: found.slice(page * size, (page + 1) * size).map((product) => listed(product)),
      total: found.length,
    })

    function searched() {
      // Without words the kind of keyword is not looked at, so even an unknown one passes.
      if (words.length === 0) return own
      if (searchKeywordType === 'CHANNEL_PRODUCT_NO') {
        // Numbers have to match in full. A word that is no number becomes NaN, which equals no
        // channelNo and finds nothing.
        const numbers = new Set(words.map(Number))
        return own.filter(({ channelNo }) => numbers.has(channelNo))
      }
      if (searchKeywordType !== 'SELLER_CODE') throw badRequest('searchKeywordType 값을 확인해 주세요.')
      // The center looks in all stores of the account, and finds codes that only contain the text.
      return centerSessionOf(call)
        .account.channels.flatMap(({ accountId }) => book.of(accountId))
        .filter(({ code }) => words.some((word) => code.includes(word)))
    }
  })
}
