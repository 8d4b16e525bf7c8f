import type {
  AppSettings,
  AppSettingsPatch,
  St11DeliverySetting,
} from '../../../shared/account/settings-record'
import { isRecord, recordOf } from '../../../shared/base/checks'
import {
  type St11AddressBookView,
  type St11Address,
  st11ExcelTemplateRejected,
  type St11SendCloseTemplate,
} from '../../../shared/st11/address-book'
import { entryOf } from '../../../shared/stores/per-store'
import { CodedError } from '../../base/errors'
import type { MarketSessionApi } from '../../market/market-session'
import { StoreSetupError } from '../../market/products/registration/registration'
import { APIS, OFFICE } from '../hosts'
import { parseSt11AddressHtml } from './address-parser'
import type { St11Center } from './st11-center'
import type { St11Page } from './st11-page'

interface St11AddressesDeps {
  center: Pick<St11Center, 'work'>
  openInCenter: MarketSessionApi['openInCenter']
  getSettings: () => AppSettings
  setSettings: (patch: AppSettingsPatch) => unknown
}

type Page = Pick<St11Page, 'call'>

const SELLER_OFFICE = `${APIS}/product/bruce/selleroffice/v1`
const TEMPLATES = `${SELLER_OFFICE}/delivery/send-close`

/** The office's own search for an address. Its last value is what the office itself sends. */
const searchPage = (kind: 'out' | 'in', code: string) =>
  `${OFFICE}/register/addrSearch.tmall?method=addrSearch&bridge=Y&seq=${kind}AddrSeq&addr=${kind}AddrNM` +
  `&addrCD=${code}&memTypCD=${code}&popupYN=Y&callbackFn=setDlvAddrLocationInfo&prdAddrCd=undefined`
const OUTBOUND_ADDR_SEARCH_URL = searchPage('out', '02')
const INBOUND_ADDR_SEARCH_URL = searchPage('in', '03')

const LEAST_DAYS = 3
const MOST_DAYS = 7

/**
 * The addresses, sending times and fees of the seller office, and which of them each store uses. The office keeps them;
 * only the choice is saved here.
 */
export class St11Addresses {
  constructor(private readonly deps: St11AddressesDeps) {}

  readonly st11AddressBookView = (storeId: string): Promise<St11AddressBookView> =>
    this.#work(storeId, '출고지·반품지 조회', async (page) => {
      // Only what is proposed may be missing. A list that can't be read is not empty: the seller would be told to make
      // everything anew.
      const proposal = (url: string) => page.call(url).catch(() => undefined)
      const addresses = async (url: string) => parseSt11AddressHtml(await page.call(url, { as: 'text' }))
      const [defaults, outbound, inbound, templates, costs] = await Promise.all([
        proposal(`${SELLER_OFFICE}/delivery/default-address`),
        addresses(OUTBOUND_ADDR_SEARCH_URL),
        addresses(INBOUND_ADDR_SEARCH_URL),
        page.call(TEMPLATES),
        proposal(`${SELLER_OFFICE}/seller/return-change-cost`),
      ])
      const { outAddressSequence, inAddressSequence } = recordOf(defaults)
      const { returnDeliveryFee, changeDeliveryFee } = recordOf(costs)
      const sendCloseTemplates = templatesIn(templates)
      const fees = { returnFee: feeOr(3000, returnDeliveryFee), exchangeFee: feeOr(6000, changeDeliveryFee) }
      const selection = entryOf(this.deps.getSettings().st11Delivery, storeId) ?? {
        sendAddressSeq: proposed(outbound, outAddressSequence),
        returnAddressSeq: proposed(inbound, inAddressSequence),
        sendCloseTemplateNo: sendCloseTemplates[0]?.prdInfoTmpltNo ?? 0,
        ...fees,
      }
      return { outbound, inbound, sendCloseTemplates, selection, fees }
    })

  /** Throws an error with a message for the seller when the office doesn't have what was chosen. */
  readonly saveSt11DeliverySelection = async (
    storeId: string,
    selection: unknown,
  ): Promise<St11DeliverySetting> => {
    const chosen = deliveryIn(selection)
    const refusal = refusalOf(chosen, await this.st11AddressBookView(storeId))
    if (refusal !== undefined) throw new Error(refusal)
    // Without a wait between reading and writing, so that no other store's choice is lost.
    const { st11Delivery } = this.deps.getSettings()
    this.deps.setSettings({ st11Delivery: { ...st11Delivery, [storeId]: chosen } })
    return chosen
  }

  /** Returns the new template's number. The seller has yet to choose it. */
  readonly createSt11SendCloseTemplate = (storeId: string, days = LEAST_DAYS): Promise<number> => {
    const whole = Number.isFinite(days) ? Math.floor(days) : LEAST_DAYS
    const term = Math.min(MOST_DAYS, Math.max(LEAST_DAYS, whole))
    return this.#work(storeId, '발송예정일 템플릿 추가', (page) =>
      createTemplate(page, `코벨라 기본 ${term}일`, '01', term),
    )
  }

  /** Shows the office's own address book, where the seller adds addresses. */
  readonly openSt11AddressBook = (storeId: string, kind: string): Promise<void> =>
    this.deps.openInCenter(storeId, {
      url: kind === 'inbound' ? INBOUND_ADDR_SEARCH_URL : OUTBOUND_ADDR_SEARCH_URL,
    })

  #work<Answer>(storeId: string, label: string, work: (page: St11Page) => Promise<Answer>): Promise<Answer> {
    return this.deps.center.work(storeId, { label, priority: 'product' }, work)
  }
}

/**
 * Returns the number of a template that the file for registering products may contain: the chosen one, or else one with
 * as many days. The products get the chosen one afterwards.
 */
export async function ensureSt11ExcelSendCloseTemplate(page: Page, templateNo: number): Promise<number> {
  const templates = templatesIn(await page.call(TEMPLATES))
  const chosen = templates.find(({ prdInfoTmpltNo }) => prdInfoTmpltNo === templateNo)
  if (chosen === undefined) {
    const reason = '선택한 11번가 발송예정일 템플릿이 센터에 없습니다.'
    throw new StoreSetupError('ST11_SETUP_MISSING', reason, '스토어 설정에서 다시 고르세요.')
  }
  if (!st11ExcelTemplateRejected(chosen)) return templateNo
  const { sendCompletionTerm: days = 0 } = chosen
  const alike = templates.find(
    ({ sendCloseClfCd, sendCompletionTerm }) => sendCloseClfCd === '03' && sendCompletionTerm === days,
  )
  return alike?.prdInfoTmpltNo ?? createTemplate(page, `코벨라 대량등록 ${days}일`, '03', days)
}

async function createTemplate(page: Page, name: string, kind: '01' | '03', days: number): Promise<number> {
  const body = {
    prdInfoTmpltNm: name,
    representationCloseTimeYn: 'N',
    saturdaySendYn: 'N',
    sendCloseClfCd: kind,
    sendCompletionTerm: days,
    weekDayPaymentCompletionHm: '',
    saturdayPaymentCompletionHm: '',
  }
  try {
    return parseSendCloseResponse(await page.call(TEMPLATES, { body }))
  } catch (error) {
    // The answer may have been lost, and a second try would make another one.
    const templates = await page
      .call(TEMPLATES)
      .then(templatesIn)
      .catch(() => [])
    const made = templates.findLast(
      (template) =>
        template.prdInfoTmpltNm === name &&
        template.sendCloseClfCd === kind &&
        template.sendCompletionTerm === days,
    )
    if (made === undefined) throw error
    return made.prdInfoTmpltNo
  }
}

/** The office returns the new number as it is, as text, or in `data`. */
export function parseSendCloseResponse(answer: unknown): number {
  const told = isRecord(answer) ? answer.data : answer
  const number = typeof told === 'string' && told.trim() !== '' ? Number(told) : told
  if (typeof number === 'number' && Number.isSafeInteger(number) && number > 0) return number
  throw new Error('11번가 발송예정일 템플릿 생성 번호를 확인하지 못했습니다.')
}

function templatesIn(answer: unknown): St11SendCloseTemplate[] {
  // The seller would be told to choose another one.
  if (!Array.isArray(answer)) {
    const message = '11번가 발송예정일 템플릿 목록을 읽지 못했습니다.'
    throw new CodedError('ST11_TEMPLATES', message, { cls: 'drift' })
  }
  return answer.flatMap((template) => {
    const { prdInfoTmpltNo, prdInfoTmpltNm, sendCloseClfCd, sendCompletionTerm } = recordOf(template)
    if (typeof prdInfoTmpltNo !== 'number') return []
    return [
      {
        prdInfoTmpltNo,
        prdInfoTmpltNm: String(prdInfoTmpltNm),
        sendCloseClfCd: typeof sendCloseClfCd === 'string' ? sendCloseClfCd : undefined,
        sendCompletionTerm: sendCompletionTerm === undefined ? undefined : Number(sendCompletionTerm),
      },
    ]
  })
}

const isFee = (value: unknown): value is number => Number.isFinite(value) && Number(value) >= 0

const feeOr = (otherwise: number, fee: unknown): number => (isFee(fee) ? fee : otherwise)

/** The office's default, if it is in the book. */
const proposed = (addresses: readonly St11Address[], standard: unknown): number =>
  (
    addresses.find(({ seq }) => seq === standard) ??
    addresses.find(({ isDefault }) => isDefault) ??
    addresses[0]
  )?.seq ?? 0

function deliveryIn(selection: unknown): St11DeliverySetting {
  const { sendAddressSeq, returnAddressSeq, sendCloseTemplateNo, returnFee, exchangeFee } =
    recordOf(selection)
  return {
    sendAddressSeq: Number(sendAddressSeq),
    returnAddressSeq: Number(returnAddressSeq),
    sendCloseTemplateNo: Number(sendCloseTemplateNo),
    returnFee: Number(returnFee),
    exchangeFee: Number(exchangeFee),
  }
}

function refusalOf(chosen: St11DeliverySetting, book: St11AddressBookView): string | undefined {
  const { sendAddressSeq, returnAddressSeq, sendCloseTemplateNo } = chosen
  if (!book.outbound.some(({ seq }) => seq === sendAddressSeq)) {
    return `선택한 출고지(seq ${sendAddressSeq})가 11번가 주소록에 없습니다.`
  }
  if (!book.inbound.some(({ seq }) => seq === returnAddressSeq)) {
    return `선택한 반품지(seq ${returnAddressSeq})가 11번가 주소록에 없습니다.`
  }
  if (!book.sendCloseTemplates.some(({ prdInfoTmpltNo }) => prdInfoTmpltNo === sendCloseTemplateNo)) {
    return `선택한 발송예정일 템플릿(번호 ${sendCloseTemplateNo})이 11번가 센터에 없습니다.`
  }
  if (!isFee(chosen.returnFee)) return '반품배송비는 0원 이상이어야 합니다.'
  return isFee(chosen.exchangeFee) ? undefined : '교환배송비는 0원 이상이어야 합니다.'
}
