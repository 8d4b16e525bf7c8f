import { json, type Site } from '../server'
import { escaped } from '../page'
import { places } from '../places'
import { inEucKr } from './euc-kr'
import { sellerOf, type Visitor } from './sessions'

interface Template {
  prdInfoTmpltNo: number
  prdInfoTmpltNm: string
  sendCloseClfCd: string
  sendCompletionTerm: number
}

/** The office refuses a template that lacks one, even an empty one. */
const TEMPLATE_FIELDS =
  'prdInfoTmpltNm representationCloseTimeYn saturdaySendYn sendCloseClfCd sendCompletionTerm ' +
  'weekDayPaymentCompletionHm saturdayPaymentCompletionHm'

const addressOf = (seq: number, name: string, at: number) =>
  [
    seq,
    places[at]?.road ?? '',
    '',
    name,
    seq === 12 ? 'Y' : 'N',
    '김하나',
    '02-000-1234',
    '010-0000-1234',
  ].join('||')

/** By the codes of the two kinds in the office's search. */
const addresses: Readonly<Record<string, readonly string[]>> = {
  '02': [addressOf(11, '본사 창고', 0), addressOf(12, '', 3)],
  '03': [addressOf(21, '반품 창고 "1층"', 5)],
}

/** The seller's addresses, sending times and fees. */
export function addressBookRoutes({ apis, office }: Record<'apis' | 'office', Site<Visitor>>) {
  const templates: Template[] = [
    { prdInfoTmpltNo: 7001, prdInfoTmpltNm: '기본 2일', sendCloseClfCd: '01', sendCompletionTerm: 2 },
  ]
  const v1 = '/product/bruce/selleroffice/v1'

  office.on('GET /register/addrSearch.tmall', (call) => {
    sellerOf(call)
    const fields = (addresses[call.query.addrCD ?? ''] ?? []).map(
      (value) => `<tr><td><INPUT type="radio" name='selItm' value="${escaped(value)}"></td></tr>`,
    )
    return inEucKr(`<table>${fields.join('')}</table>`)
  })
  apis.on(`GET ${v1}/delivery/default-address`, (call) => {
    sellerOf(call)
    return json({ outAddressSequence: 11, inAddressSequence: 21 })
  })
  apis.on(`GET ${v1}/seller/return-change-cost`, (call) => {
    sellerOf(call)
    return json({ returnDeliveryFee: 2500, changeDeliveryFee: 5000 })
  })
  apis.on(`GET ${v1}/delivery/send-close`, (call) => {
    sellerOf(call)
    return json(templates)
  })
  apis.on<Omit<Template, 'prdInfoTmpltNo'>>(`POST ${v1}/delivery/send-close`, (call) => {
    sellerOf(call)
    if (Object.keys(call.body).join(' ') !== TEMPLATE_FIELDS) {
      return json({ message: '필수 항목이 없습니다.' }, 400)
    }
    const prdInfoTmpltNo = 7001 + templates.length
    templates.push({ ...call.body, prdInfoTmpltNo })
    return json({ data: prdInfoTmpltNo })
  })
  return templates
}
