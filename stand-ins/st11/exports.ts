import { randomUUID } from 'node:crypto'
import { json, type Site, text } from '../server'
import type { Product } from './products'
import { sellerOf, type Visitor } from './sessions'
import { workbooks } from './workbooks'

interface Export {
  requestId: string
  /** How often it is still asked for before it is ready. */
  left: number
  file: Uint8Array
  key?: string
  validUntil: number
}

const MINUTE = 60_000

/** The office writes all products of a seller into a file, which then lies on a host of its own for a while. */
export function exportRoutes(
  { apis, files }: Record<'apis' | 'files', Site<Visitor>>,
  products: ReadonlyMap<string, Product[]>,
) {
  const exports = new Map<string, Export[]>()
  const path = '/product/bruce/selleroffice/v1/product-list'
  const ownOf = (sellerNo: string) => exports.get(sellerNo) ?? []

  apis.on(`GET ${path}/`, (call) => {
    const own = ownOf(sellerOf(call).sellerNo)
    return json(
      own.map((one) => {
        one.left -= 1
        const ready = one.left < 0
        return { requestId: one.requestId, status: ready ? 'COMPLETE' : 'RUNNING', downloadable: ready }
      }),
    )
  })
  apis.on(`POST ${path}/request-download`, async (call) => {
    const { sellerNo } = sellerOf(call)
    if (call.body.selStatCd !== 'ALL') return json({ message: '판매상태를 확인해 주세요.' }, 400)
    const requestId = `PRD${call.time}${ownOf(sellerNo).length}`
    const file = await workbooks(requestId, products.get(sellerNo) ?? [])
    exports.set(sellerNo, [{ requestId, left: 1, file, validUntil: 0 }, ...ownOf(sellerNo)])
    return text('상품 엑셀 다운로드 요청이 완료되었습니다.')
  })
  apis.on(`GET ${path}/:id/download-url`, (call) => {
    const found = ownOf(sellerOf(call).sellerNo).find(({ requestId }) => requestId === call.params.id)
    if (!found || found.left >= 0) return json({ message: '파일이 없습니다.' }, 400)
    found.key = randomUUID()
    found.validUntil = call.time + MINUTE
    return text(`https://${files.host}/${found.requestId}.zip?signature=${found.key}`)
  })
  files.on('GET /:name', ({ query, time, cookies }) => {
    const found = [...exports.values()].flat().find(({ key }) => key === query.signature)
    const isAllowed = found && time < found.validUntil && Object.keys(cookies).length === 0
    if (!isAllowed) return text('<Error><Code>AccessDenied</Code></Error>', 403, 'application/xml')
    return { status: 200, headers: { 'content-type': 'application/zip' }, body: found.file }
  })
}
