import type { Goods } from '../goods'
import { type Call, json, Refusal, type Site, text } from '../server'
import { inEucKr } from './euc-kr'
import type { Product } from './products'
import { sellerOf, type Visitor } from './sessions'

type Detail = Record<string, any>

/** A product as its form in the office has it. The options have the supplier's codes. */
function detailOf(product: Product, goods: Goods | undefined): Detail {
  const { option } = goods ?? {}
  const items = (option?.values ?? []).map((value, index) => ({
    values: [value],
    price: 0,
    quantity: 10,
    sellerStockCode: `QV_${index + 1}`,
    stockStatusCode: '01',
  }))
  return {
    productName: product.prdNm,
    sellPrice: product.selPrc,
    sellerDiscount: null,
    stockQuantity: product.stckQty,
    option:
      option === undefined
        ? null
        : {
            calculated: null,
            custom: null,
            sortCode: '00',
            combination: { names: [{ name: option.name, values: option.values }], items },
          },
    selling: { statusCode: product.selStatCd, periodCode: '3y', endDate: '' },
    delivery: { charge: { chargeTypeCode: '01', charge: 0 }, sendCloseTemplateNo: 7001 },
    detailContent: { detail: '<p>상품 설명</p>', detailTypeCode: '13' },
    groupMsBidAmount: 0,
    groupPBidAmount: 0,
  }
}

const ON_SALE = '103'
const SOLD_OUT = '104'
const STOPPED = '105'

/** What the office's screens for products do besides their list. */
export function productPages(
  { office, apis }: Record<'office' | 'apis', Site<Visitor>>,
  products: ReadonlyMap<string, Product[]>,
  goods: readonly Goods[],
) {
  const ownOf = (call: Pick<Call<Visitor, unknown>, 'session' | 'host'>) =>
    products.get(sellerOf(call).sellerNo) ?? []
  const saved = new Map<number, Detail>()

  office.on('GET /product/SellProductAction.tmall?method=getSellProductList', (call) => {
    const own = ownOf(call)
    const figure = (key: string, name: string, status?: string) => {
      const count = own.filter(({ selStatCd }) => status === undefined || selStatCd === status).length
      return `<li><a href="javascript:searchSumData('${key}')">${name}</a> <em class="fc">${count.toLocaleString('en-US')}</em>건</li>`
    }
    return inEucKr(`<html><script>function searchSumData(key) {}</script><ul>
      ${figure('ALL', '전체')}${figure('LIVE', '판매중', ON_SALE)}
      ${figure('SOLDOUT', '품절', SOLD_OUT)}${figure('CLOSE', '판매중지', STOPPED)}</ul></html>`)
  })

  const productIn = (call: Call<Visitor, unknown>) => {
    const product = ownOf(call).find(({ prdNo }) => String(prdNo) === call.params.id)
    if (!product) throw new Refusal(json({ message: '상품이 존재하지 않습니다.' }, 400))
    return product
  }
  apis.on('GET /product/hulk/v2/product/:id/detail', (call) => {
    const product = productIn(call)
    const detail =
      saved.get(product.prdNo) ??
      detailOf(
        product,
        goods.find(({ productNo }) => Number(productNo) === product.prdNo),
      )
    // Some products come in a record of their own.
    return json(product.prdNo % 2 === 0 ? { data: detail } : detail)
  })
  apis.on<Detail>('PUT /product/hulk/v2/product/:id/update', (call) => {
    const product = productIn(call)
    const { body, query } = call
    if (query.createCd !== '1201' || body.selling === undefined || body.delivery === undefined) {
      return json({ message: '필수 항목이 없습니다.' }, 400)
    }
    saved.set(product.prdNo, body)
    product.selPrc = body.sellPrice - (body.sellerDiscount?.amount ?? 0)
    product.stckQty = body.stockQuantity
    product.selStatCd = body.stockQuantity > 0 ? ON_SALE : SOLD_OUT
    return json({ productNo: product.prdNo })
  })

  const chosen = (call: Call<Visitor, Record<string, string | undefined>>, field: string) => {
    const list = call.body[field] ?? ''
    const numbers = list.split(',').slice(0, -1)
    // The last number has a comma, too.
    const isList = list.endsWith(',') && Number(call.body.chkPrdNoCount) === numbers.length
    return isList ? ownOf(call).filter(({ prdNo }) => numbers.includes(String(prdNo))) : []
  }
  office.on<Record<string, string>>(
    'POST /product/SellProductAction.tmall?method=updateProductSelStat&prdStatCd=SELL_STOP',
    (call) => {
      const stopped = chosen(call, 'trgtPrdNos')
      for (const product of stopped) product.selStatCd = STOPPED
      const message = stopped.length > 0 ? 'SAVE_OK' : '상품을 선택해 주세요.'
      return inEucKr(`<script>var msg = "${message}"; if (msg == "SAVE_OK") { parent.reload() }</script>`)
    },
  )
  office.on<Record<string, string>>(
    'POST /product/SellProductAjaxAction.tmall?method=updateProductHideListJSON&hideYN=Y',
    (call) => {
      const own = ownOf(call)
      const removed = chosen(call, 'chkPrdNoList')
      const selling = removed.some(({ selStatCd }) => [ON_SALE, SOLD_OUT].includes(selStatCd))
      const responseMsg = selling ? '판매중인 상품은 삭제할 수 없습니다.' : ''
      if (!selling) own.splice(0, own.length, ...own.filter((product) => !removed.includes(product)))
      return text(JSON.stringify({ success: !selling, data: { responseMsg } }))
    },
  )
}
