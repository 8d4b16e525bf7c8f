import { type Answer, type Site, text } from '../server'
import { type Goods, homeGoods, livingGoods } from '../goods'
import { hanaSt11, saeromSt11 } from '../seed'
import { sellerOf, type Visitor } from './sessions'

/** A row of the office's product list. Numbers and texts are mixed as 11번가 mixes them. */
export interface Product {
  prdNo: number
  prdNm: string
  /** 103 on sale, 104 sold out, 105 stopped. */
  selStatCd: string
  stckQty: number
  selPrc: number
  optYn: string
  sellerPrdCd: string
  createDt: string
}

const productOf = ({ name, code, productNo, price }: Goods): Product => ({
  prdNo: Number(productNo),
  prdNm: name,
  selStatCd: '103',
  stckQty: 10,
  selPrc: price,
  optYn: 'N',
  sellerPrdCd: code,
  createDt: '2026/03/01',
})

export const seededProducts = (): Map<string, Product[]> =>
  new Map([
    [hanaSt11.sellerNo, livingGoods.map(productOf)],
    [saeromSt11.sellerNo, homeGoods.map(productOf)],
  ])

/** How many keys the office's own search sends. It answers nothing to a shorter query. */
const SEARCH_KEYS = 37

/** The list wraps its JSON in parentheses. */
const inParentheses = (value: unknown): Answer =>
  text(`(${JSON.stringify(value)})`, 200, 'text/html; charset=utf-8')

export function productRoutes(
  office: Site<Visitor>,
  products: ReadonlyMap<string, Product[]>,
  isShown: (product: Product, time: number) => boolean,
) {
  office.on('GET /product/SellProductAjaxAction.tmall', (call) => {
    const { sellerNo } = sellerOf(call)
    const { query } = call
    if (query.method !== 'getSellProductListJSON' || Object.keys(query).length !== SEARCH_KEYS)
      return text('null')
    const { chkSelStatCds = '', prdNo = '', searchType } = query
    const wanted = prdNo.split('\n').filter(Boolean)
    const found = (products.get(sellerNo) ?? []).filter(
      (product) =>
        isShown(product, call.time) &&
        (chkSelStatCds === '' || product.selStatCd === chkSelStatCds) &&
        (wanted.length === 0 ||
          wanted.includes(searchType === 'SELLERPRDCD' ? product.sellerPrdCd : String(product.prdNo))),
    )
    const start = Number(query.start)
    const limit = Number(query.limit)
    // Where the page does not begin at a multiple of its length, the office miscounts.
    const from = start % limit === 0 && limit > 1 ? start : start + 1
    const rows = found.slice(from, from + limit)
    // Not the number of all: it only shows whether another page follows.
    const seen = from + rows.length
    return inParentheses({ DATA_LIST: rows, TOTAL_COUNT: found.length > seen ? seen + 1 : seen })
  })
}
