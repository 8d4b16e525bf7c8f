import type { TossTemplatesSetting } from '../../shared/account/settings-record'
import { TOSS_CENTER_HOST } from '../../shared/toss/center-host'
import type {
  TossDeliveryTemplate,
  TossReturnTemplate,
  TossTemplateFormOptions,
  TossTemplatesView,
} from '../../shared/toss/templates'
import { ask } from '../ui/bridge'
import { toast } from '../ui/dialogs/toast'
import { button, element } from '../ui/elements'
import { figure } from '../ui/formats'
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
import { deliveryTemplateForm, RETURN_FEES, returnTemplateForm } from './toss-template-forms'

type Templates = SectionState<TossTemplatesView, TossTemplatesSetting>

interface TossSectionParts extends CenterSectionParts {
  /** What the store charges for islands, proposed for new templates. */
  islandFee?: number
}

const isComplete = ({ deliveryTemplateId, exchangeRefundTemplateId }: TossTemplatesSetting) =>
  deliveryTemplateId !== undefined && exchangeRefundTemplateId !== undefined

/** What sending and returning costs in a Toss Shopping store. */
export const tossTemplates = (parts: TossSectionParts): CenterSection =>
  centerSection<TossTemplatesView, TossTemplatesSetting>(
    parts,
    {
      id: 'toss-templates',
      title: '토스 배송·반품 양식',
      intro:
        "토스쇼핑 파트너스의 배송비 양식과 교환반품 양식 중 이 스토어에 쓸 양식을 고른 뒤 화면 아래 저장 버튼을 누르세요. 맞는 양식이 없으면 목록 맨 아래 '+ 새 … 만들기'로 만드세요. 두 칸을 모두 고르지 않으면 토스 상품 등록이 멈춥니다.",
      reloadTitle: '토스쇼핑 파트너스에서 양식을 다시 읽습니다',
      center: '판매자센터',
      what: '양식을',
      read: () => kovela.stores.tossTemplates(parts.storeId),
      choiceIn: ({ selection }) => selection,
      counted: ({ delivery, returns }) =>
        `배송비 양식 ${delivery.length}개 · 교환반품 양식 ${returns.length}개`,
      fields: ({ deliveryTemplateId, exchangeRefundTemplateId }) => [
        deliveryTemplateId,
        exchangeRefundTemplateId,
      ],
      draw: (view, state) => templateLists(view, state, parts),
      send: (draft) => kovela.stores.saveTossTemplates(parts.storeId, draft),
      isComplete,
    },
    {},
  )

function templateLists(view: TossTemplatesView, state: Templates, parts: TossSectionParts): HTMLElement[] {
  const { delivery, returns } = view
  const newDelivery = () => openForm(state, parts, 'delivery')
  const newReturn = () => openForm(state, parts, 'return')
  if (delivery.length === 0 || returns.length === 0) {
    const isNew = delivery.length + returns.length === 0
    const missing = isNew
      ? '배송비 양식과 교환반품 양식'
      : delivery.length === 0
        ? '배송비 양식'
        : '교환반품 양식'
    const make = isNew
      ? button('새 양식 만들기', () => openForm(state, parts, 'both'))
      : button(`+ 새 ${missing} 만들기`, delivery.length === 0 ? newDelivery : newReturn)
    const text = `토스쇼핑 파트너스에 저장된 ${missing}이 없습니다. 상품을 등록하려면 새 양식을 만들어야 합니다.`
    const center = element('a', '토스쇼핑 파트너스 양식 관리 바로가기')
    center.href = `https://${TOSS_CENTER_HOST}/group-delivery`
    center.target = '_blank'
    center.rel = 'noopener noreferrer'
    return [emptyBox(text, make, center)]
  }

  return [
    ...templateList(state, {
      label: '배송비 양식',
      key: 'deliveryTemplateId',
      templates: delivery,
      text: deliveryText,
      create: newDelivery,
    }),
    ...templateList(state, {
      label: '교환반품 양식',
      key: 'exchangeRefundTemplateId',
      templates: returns,
      text: returnText,
      create: newReturn,
    }),
    element('p', RETURN_FEES, 'muted small-text'),
  ]
}

interface TemplateList<Template> {
  label: string
  key: keyof TossTemplatesSetting
  templates: readonly Template[]
  text: (template: Template) => string
  create: () => void
}

function templateList<Template extends TossDeliveryTemplate | TossReturnTemplate>(
  state: Templates,
  { label, key, templates, text, create }: TemplateList<Template>,
): HTMLElement[] {
  const lost = dropLost(
    state,
    key,
    templates.map(({ id }) => id),
  )
  const warning = warningLine('')
  const showWarning = (missing?: number) => {
    const problems = templates.find(({ id }) => id === state.draft[key])?.problems ?? []
    warning.hidden = missing === undefined && problems.length === 0
    warning.textContent =
      missing === undefined
        ? `⚠️ ${problems.join(', ')}`
        : `⚠️ 저장된 양식(#${missing})을 판매자센터에서 찾지 못했습니다. 다시 고르세요.`
  }
  showWarning(lost)
  return [
    choiceList({
      label,
      placeholder: '— 양식을 고르세요 —',
      items: templates.map((template) => ({ value: template.id, text: text(template) })),
      chosen: state.draft[key],
      createLabel: `+ 새 ${label} 만들기`,
      create,
      choose(id) {
        state.choose({ [key]: id })
        showWarning()
      },
    }),
    warning,
  ]
}

const nameOf = ({ name, isMain }: TossDeliveryTemplate | TossReturnTemplate) =>
  `${name}${isMain ? ' (기본)' : ''}`

function deliveryText(template: TossDeliveryTemplate): string {
  const {
    deliveryCompanyName,
    preparationDays,
    jejuDeliveryFee = 0,
    islandsMountainsDeliveryFee = 0,
  } = template
  const fees = `제주 +${figure(jejuDeliveryFee)}원 · 도서산간 +${figure(islandsMountainsDeliveryFee)}원`
  return `${nameOf(template)} · ${deliveryCompanyName ?? '택배사 미지정'} · 출고 ${preparationDays ?? '—'}일 · ${fees}`
}

const returnText = (template: TossReturnTemplate): string =>
  `${nameOf(template)} · 반품지: ${template.locationAddress ?? '주소 미지정'} · ${template.exchangeReturnTermDescription || '안내 문구 없음'}`

/** `both` goes on with the other template: a new seller needs the two. */
async function openForm(state: Templates, parts: TossSectionParts, what: 'delivery' | 'return' | 'both') {
  const { storeId, isCurrent } = parts
  state.showForm(element('p', '양식 설정 옵션을 불러오는 중…', 'muted'))
  const answer = await ask(kovela.stores.tossTemplateFormOptions(storeId))
  if (!isCurrent()) return
  if (!answer.ok) {
    const failed = element('div', undefined, 'empty-center')
    failed.append(
      element('p', `설정 옵션을 불러오지 못했습니다: ${answer.error.message}`, 'error'),
      button('돌아가기', state.show),
    )
    state.showForm(failed)
  } else if (what === 'delivery') state.showForm(newDeliveryTemplate(state, parts, answer.data))
  else state.showForm(newReturnTemplate(state, parts, answer.data, what === 'both'))
}

/** The store has the new template already. Should reading fail now, the next save must not bring the old one back. */
function takeCreated(state: Templates, created: TossTemplatesSetting, { onSavedChange }: TossSectionParts) {
  state.takeSaved(created)
  onSavedChange(isComplete(state.base))
}

const newDeliveryTemplate = (state: Templates, parts: TossSectionParts, options: TossTemplateFormOptions) =>
  deliveryTemplateForm({
    ...parts,
    options,
    isFirst: state.view?.delivery.length === 0,
    created(deliveryTemplateId) {
      toast({ ok: true, data: undefined }, '새 배송비 양식을 성공적으로 생성하고 선택했습니다.')
      takeCreated(state, { deliveryTemplateId }, parts)
      void state.reload()
    },
    cancel: state.show,
  })

const newReturnTemplate = (
  state: Templates,
  parts: TossSectionParts,
  options: TossTemplateFormOptions,
  goesOn: boolean,
) =>
  returnTemplateForm({
    ...parts,
    options,
    isFirst: state.view?.returns.length === 0,
    created(exchangeRefundTemplateId) {
      takeCreated(state, { exchangeRefundTemplateId }, parts)
      toast(
        { ok: true, data: undefined },
        goesOn
          ? '새 교환반품 양식을 생성했습니다. 이어서 배송비 양식을 만드세요.'
          : '새 교환반품 양식을 성공적으로 생성하고 선택했습니다.',
      )
      if (goesOn) state.showForm(newDeliveryTemplate(state, parts, options))
      else void state.reload()
    },
    cancel: state.show,
  })
