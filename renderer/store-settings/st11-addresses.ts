import { withParticle } from '../../shared/base/particles'
import type { St11DeliverySetting } from '../../shared/account/settings-record'
import type { St11AddressBookView } from '../../shared/st11/address-book'
import { ask } from '../ui/bridge'
import { toast } from '../ui/dialogs/toast'
import { button, element } from '../ui/elements'
import { field } from '../ui/fields'
import {
  type CenterSection,
  type CenterSectionParts,
  centerSection,
  choiceList,
  dropLost,
  emptyBox,
  type SectionState,
  warningLine,
} from './center-draft'
import { creationForm } from './creation-form'

type Choice = Partial<St11DeliverySetting>
type Book = SectionState<St11AddressBookView, Choice>

const LEAST_DAYS = 3
const MOST_DAYS = 7

const isFee = (fee?: number) => fee !== undefined && Number.isFinite(fee) && fee >= 0

function problemOf({
  sendAddressSeq,
  returnAddressSeq,
  sendCloseTemplateNo,
  returnFee,
  exchangeFee,
}: Choice) {
  if (!sendAddressSeq || !returnAddressSeq || !sendCloseTemplateNo) {
    return '출고지, 반품/교환지, 발송예정일을 모두 고르세요.'
  }
  if (!isFee(returnFee)) return '반품배송비는 0원 이상으로 입력하세요.'
  return isFee(exchangeFee) ? undefined : '교환배송비는 0원 이상으로 입력하세요.'
}

/** In the seller office's answer a part that nobody has chosen is 0. A fee may be that. */
const choiceIn = ({ selection, fees }: St11AddressBookView): Choice => ({
  sendAddressSeq: selection.sendAddressSeq || undefined,
  returnAddressSeq: selection.returnAddressSeq || undefined,
  sendCloseTemplateNo: selection.sendCloseTemplateNo || undefined,
  returnFee: selection.returnFee ?? fees.returnFee,
  exchangeFee: selection.exchangeFee ?? fees.exchangeFee,
})

/**
 * How an 11st store sends its goods and takes them back. Until the first save the seller office's own values are
 * proposed.
 */
export function st11Addresses(parts: CenterSectionParts & { isSaved: boolean }): CenterSection {
  const { storeId } = parts
  let { isSaved } = parts
  return centerSection<St11AddressBookView, Choice>(
    parts,
    {
      id: 'st11-addresses',
      title: '11번가 출고지·반품지',
      intro:
        "11번가 셀러오피스 주소록과 발송예정일 템플릿에서 출고지·반품지와 발송예정일을 고른 뒤 화면 아래 저장 버튼을 누르세요. 맞는 것이 없으면 목록 맨 아래 '+ 새 … 만들기'로 만드세요. 새 주소는 셀러오피스 주소록 창에서 추가합니다. 세 칸을 모두 고르지 않으면 상품 등록이 멈춥니다.",
      reloadTitle: '11번가 셀러오피스에서 주소록과 발송예정일 템플릿을 다시 읽습니다.',
      center: '11번가',
      centerInFull: '11번가 셀러오피스',
      what: '주소록을',
      read: () => kovela.stores.st11Addresses(storeId),
      choiceIn,
      isSaved: () => isSaved,
      counted: ({ outbound, inbound, sendCloseTemplates }) =>
        `출고지 ${outbound.length}개 · 반품지 ${inbound.length}개 · 발송예정일 ${sendCloseTemplates.length}개`,
      fields: (choice) => [
        choice.sendAddressSeq,
        choice.returnAddressSeq,
        choice.sendCloseTemplateNo,
        choice.returnFee,
        choice.exchangeFee,
      ],
      problem: problemOf,
      draw(view, state) {
        const notSaved = warningLine(
          '아직 저장되지 않았습니다. 값을 확인한 뒤 화면 아래 저장 버튼을 누르세요.',
        )
        notSaved.classList.add('not-saved')
        return [...(isSaved ? [] : [notSaved]), ...lists(view, state, parts)]
      },
      async send(draft) {
        const answer = await ask(kovela.stores.saveSt11Addresses(storeId, draft))
        if (answer.ok) {
          isSaved = true
          for (const line of document.querySelectorAll('.not-saved')) line.remove()
        }
        return answer
      },
      isComplete: () => true,
    },
    {},
  )
}

function lists(view: St11AddressBookView, state: Book, parts: CenterSectionParts): HTMLElement[] {
  const addresses = (list: St11AddressBookView['outbound']) =>
    list.map(({ seq, name, address, isDefault }) => ({
      value: seq,
      text: `${isDefault ? '[기본] ' : ''}${name} · ${address}`,
    }))
  const choices = [
    {
      label: '출고지',
      missing: '출고지',
      key: 'sendAddressSeq',
      items: addresses(view.outbound),
      create: () => openAddressBook('outbound', state, parts),
    },
    {
      label: '반품/교환지',
      missing: '반품/교환지',
      key: 'returnAddressSeq',
      items: addresses(view.inbound),
      create: () => openAddressBook('inbound', state, parts),
    },
    {
      label: '발송예정일',
      missing: '발송예정일 템플릿',
      key: 'sendCloseTemplateNo',
      items: view.sendCloseTemplates.map(({ prdInfoTmpltNo, prdInfoTmpltNm, sendCompletionTerm }) => ({
        value: prdInfoTmpltNo,
        text: `${prdInfoTmpltNm}${sendCompletionTerm ? ` (${sendCompletionTerm}일)` : ''}`,
      })),
      create: () => state.showForm(newTemplate(state, parts)),
    },
  ] as const

  const empty = choices.filter(({ items }) => items.length === 0)
  if (empty.length > 0) {
    const missing = empty.map((choice) => choice.missing).join('·')
    const text = `11번가 셀러오피스에 등록된 ${withParticle(missing, '이/가')} 없습니다. 상품을 등록하려면 새로 만들어야 합니다.`
    return [emptyBox(text, ...empty.map(({ label, create }) => button(`+ 새 ${label} 만들기`, create)))]
  }

  const lost = choices.filter(
    ({ key, items }) =>
      dropLost(
        state,
        key,
        items.map(({ value }) => value),
      ) !== undefined,
  )
  const names = lost.map(({ label }) => label).join('·')
  return [
    ...(lost.length > 0
      ? [warningLine(`저장된 ${withParticle(names, '을/를')} 11번가에서 찾지 못했습니다. 다시 고르세요.`)]
      : []),
    ...choices.map(({ label, key, items, create }) =>
      choiceList({
        label,
        placeholder: `— ${label}${label === '출고지' || label === '반품/교환지' ? '를' : '을'} 고르세요 —`,
        items,
        chosen: state.draft[key],
        createLabel: `+ 새 ${label} 만들기`,
        create,
        choose: (value) => state.choose({ [key]: value }),
      }),
    ),
    feeField('반품배송비 (원)', state, 'returnFee'),
    feeField('교환배송비 (원)', state, 'exchangeFee'),
  ]
}

function feeField(label: string, state: Book, key: 'returnFee' | 'exchangeFee') {
  const input = element('input')
  input.type = 'number'
  input.min = '0'
  input.step = '100'
  input.value = String(state.draft[key] ?? '')
  input.addEventListener('input', () => {
    const text = input.value.trim()
    state.choose({ [key]: text === '' ? undefined : Number(text) })
  })
  return field(label, input)
}

/** The application makes no address there itself: the seller adds it in the seller office's own window. */
async function openAddressBook(kind: string, state: Book, { storeId, isCurrent }: CenterSectionParts) {
  state.say('셀러오피스 주소록 창을 여는 중…')
  const answer = await ask(kovela.stores.openSt11AddressBook(storeId, kind))
  if (!isCurrent()) return
  if (answer.ok) {
    state.say('셀러오피스 주소록 창을 열었습니다. 주소를 추가한 뒤 다시 불러오기를 누르세요.')
  } else {
    state.say(`셀러오피스 주소록을 열지 못했습니다: ${answer.error.message}`)
    toast(answer)
  }
}

function newTemplate(state: Book, { storeId, isCurrent }: CenterSectionParts) {
  const days = element('select')
  for (let day = LEAST_DAYS; day <= MOST_DAYS; day += 1) days.add(new Option(`${day}일`, String(day)))
  return creationForm({
    title: '새 발송예정일 만들기',
    where: '11번가 셀러오피스',
    name: '발송예정일',
    isCurrent,
    fields: [field('발송 처리일', days)],
    check: () => undefined,
    send: () => kovela.stores.createSt11SendCloseTemplate(storeId, Number(days.value)),
    created(number) {
      toast(
        { ok: true, data: undefined },
        '새 발송예정일을 만들고 선택했습니다. 화면 아래 저장 버튼을 누르면 적용됩니다.',
      )
      state.draft = { ...state.draft, sendCloseTemplateNo: number }
      void state.reload()
    },
    cancel: state.show,
  })
}
