/*
 * Answers the office's screens for products: the sums by status, the full form and its saving, and
 * the stopping and deleting of chosen products. Handlers start from the seller's own array in
 * `products`, so a number of another seller finds nothing. Stopping writes the status to the row,
 * which the sums and `ProductDetails` then read, and deleting takes the row out of that array. A
 * product must be stopped before it can be deleted.
 */
import { type Call, json, Refusal, type Site, text } from '../server'
import { inEucKr } from './euc-kr'
import { ON_SALE, type ProductDetails, SOLD_OUT, STOPPED } from './product-details'
import type { Detail } from './product-mistakes'
import type { Product } from './products'
import { sellerOf, type Visitor } from './sessions'

/** What the office's screens for products do besides their list. */
export function productPages(
  { office, apis }: Record<'office' | 'apis', Site<Visitor>>,
  products: ReadonlyMap<string, Product[]>,
  details: ProductDetails,
) {
  // Gives the array of the map itself, not a copy, for a seller who has one. The deletion below
  // relies on this.
  const ownOf = (call: Pick<Call<Visitor, unknown>, 'session' | 'host'>) =>
    products.get(sellerOf(call).sellerNo) ?? []

  office.on('GET /product/SellProductAction.tmall?method=getSellProductList', (call) => {
    const own = ownOf(call).filter((product) => details.isShown(product, call.time))
    const figure = (key: string, name: string, status?: string) => {
      // Without a status each shown product counts, so the sum for all also holds products whose
      // status has no figure of its own.
      const count = own.filter(({ selStatCd }) => status === undefined || selStatCd === status).length
      return `<li><a href="javascript:searchSumData('${key}')">${name}</a> <em class="fc">${count.toLocaleString('en-US')}</em>건</li>`
    }
    return inEucKr(`<html><script>function searchSumData(key) {}</script><ul>
      ${figure('ALL', '전체')}${figure('LIVE', '판매중', ON_SALE)}
      ${figure('SOLDOUT', '품절', SOLD_OUT)}${figure('CLOSE', '판매중지', STOPPED)}</ul></html>`)
  })

  const productIn = (call: Call<Visitor, unknown>) => {
    const product = ownOf(call).find(({ prdNo }) => String(prdNo) === call.params.id)
    // A hidden product gets the same 404 as one that doesn't exist, so a client has to ask again
    // later for a new one.
    if (!product || !details.isShown(product, call.time)) {
      throw new Refusal(json({ message: '상품이 존재하지 않습니다.' }, 404))
    }
    return product
  }
  apis.on('GET /product/hulk/v2/product/:id/detail', (call) => {
    const product = productIn(call)
    const detail = details.of(product)
    // Some products come in a record of their own.
    return json(product.prdNo % 2 === 0 ? { data: detail } : detail)
  })
  apis.on<Detail>('PUT /product/hulk/v2/product/:id/update', (call) => {
    const product = productIn(call)
    // Comes after the search for the product, so an unknown number gets 404 even when `createCd`
    // is wrong too.
    if (call.query.createCd !== '1201') return json({ message: '필수 항목이 없습니다.' }, 400)
    details.save(product, call.body)
    return json({ productNo: product.prdNo })
  })

  const chosen = (call: Call<Visitor, Record<string, string | undefined>>, field: string) => {
    const list = call.body[field] ?? ''
    // `"12,34,"` splits into `12`, `34` and an empty text, which the slice drops. `chkPrdNoCount`
    // must then be 2, or nothing counts as chosen.
    const numbers = list.split(',').slice(0, -1)
    // The last number has a comma, too.
    const isList = list.endsWith(',') && Number(call.body.chkPrdNoCount) === numbers.length
    // Numbers that aren't among the seller's products drop out silently, so the result can be
    // shorter than the list.
    return isList ? ownOf(call).filter(({ prdNo }) => numbers.includes(String(prdNo))) : []
  }
  office.on<Record<string, string>>(
    'POST /product/SellProductAction.tmall?method=updateProductSelStat&prdStatCd=SELL_STOP',
    (call) => {
      const stopped = chosen(call, 'trgtPrdNos')
      for (const product of stopped) product.selStatCd = STOPPED
      // The outcome stands in the page's script and not in the status of the answer, so a client
      // has to read `msg`.
      const message = stopped.length > 0 ? 'SAVE_OK' : '상품을 선택해 주세요.'
      return inEucKr(`<script>var msg = "${message}"; if (msg == "SAVE_OK") { parent.reload() }</script>`)
    },
  )
  office.on<Record<string, string>>(
    'POST /product/SellProductAjaxAction.tmall?method=updateProductHideListJSON&hideYN=Y',
    (call) => {
      const own = ownOf(call)
      const removed = chosen(call, 'chkPrdNoList')
      // One product that is on sale or sold out blocks the whole request, and the others chosen
      // with it stay too.
      const selling = removed.some(({ selStatCd }) => [ON_SALE, SOLD_OUT].includes(selStatCd))
      const responseMsg = selling ? '판매중인 상품은 삭제할 수 없습니다.' : ''
      // Changes the array in place because the map and its other readers hold this same one. The
      // filtered copy is complete before `splice` empties the array, so nothing is lost on the
      // way.
      if (!selling) own.splice(0, own.length, ...own.filter((product) => !removed.includes(product)))
      return text(JSON.stringify({ success: !selling, data: { responseMsg } }))
    },
  )
}
