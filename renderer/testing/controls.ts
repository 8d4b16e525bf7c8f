import { button, element, mark, type MarkState } from '../ui/elements'
import { checkbox, field, switchBox } from '../ui/fields'
import { guideLink } from '../ui/guide-link'
import { icon, type IconId } from '../ui/icons'
import { toast } from '../ui/dialogs/toast'

/** Every control in every state, for one look at all of them. Runs in the page. */
export function showControls(): void {
  const place = element('main')
  place.style.cssText = 'display: grid; gap: 24px; width: 720px; margin: 32px auto'
  place.append(element('h1', '모든 컨트롤'))
  document.body.replaceChildren(place)

  const row = (...parts: HTMLElement[]) => {
    const made = element('div', undefined, 'button-row')
    made.append(...parts)
    place.append(made)
    return made
  }
  const styled = (text: string, className: string, disabled = false) => {
    const made = button(text, () => {})
    made.className = className
    made.disabled = disabled
    return made
  }
  row(
    styled('OC 발주', 'tinted'),
    styled('OC 발주', 'filled'),
    styled('발주확인', ''),
    styled('송장 입력', 'quiet'),
    guideLink('order-manual'),
  ).classList.add('in-row')
  row(
    styled('저장', 'filled'),
    styled('저장 중…', 'filled', true),
    styled('설정하기', 'tinted'),
    styled('취소', ''),
    styled('되돌리기', '', true),
    styled('스토어 삭제', 'danger'),
    styled('닫기 Esc', 'quiet'),
  )
  const input = (value: string, disabled = false) => {
    const made = element('input')
    made.value = value
    made.disabled = disabled
    return made
  }
  const stores = element('select')
  stores.append(element('option', '전체 스토어'))
  const form = element('form')
  form.style.cssText = 'display: grid; grid-template-columns: 1fr 1fr auto; gap: 16px'
  form.append(
    field('상점 이름', input('은하잡화')),
    field('상점 설명', input('작은 조명', true)),
    field('스토어', stores),
  )
  place.append(form)
  const radio = checkbox('하나만', true)
  radio.box.type = 'radio'
  const mixed = switchBox('일부')
  mixed.box.indeterminate = true
  const boxes = [
    checkbox('선택'),
    checkbox('선택', true),
    radio,
    switchBox('꺼짐'),
    switchBox('켜짐', true),
    mixed,
  ]
  row(...boxes.map(({ label }) => label))
  const states: [MarkState, string][] = [
    ['logged-in', '연결됨'],
    ['logged-out', '로그인 필요'],
    ['wrong-account', '다른 계정'],
    ['error', '연결 오류'],
    ['unknown', '연결 확인 중'],
    ['missing', '필수 정보 입력 필요'],
    ['partial', '일부'],
    ['alert', '알림'],
  ]
  row(
    ...states.map(([state, text]) => {
      const whole = element('span', undefined, 'small-text check')
      whole.style.alignItems = 'center'
      whole.append(mark(state), text)
      return whole
    }),
  )
  const chip = (text: string, tone: string) => {
    const made = element('span', text, 'chip')
    made.dataset.tone = tone
    return made
  }
  row(
    chip('정상', 'success'),
    chip('다른 계정', 'warning'),
    chip('로그인 필요', 'error'),
    chip('기록 없음', ''),
  )
  const icons = element('div', undefined, 'button-row muted')
  const ids: IconId[] = [
    'orders',
    'chat',
    'package',
    'store',
    'settings',
    'sidebar',
    'bell',
    'chevron-down',
    'flag',
    'help',
  ]
  icons.append(...ids.map((id) => icon(id)))
  place.append(
    icons,
    element('p', '1건 발주확인 후 발송기한 내 발송 필요', 'alert warning'),
    element('p', '오너클랜 발주가 남아 있습니다. 오너클랜에서도 취소하세요.', 'alert danger'),
  )
  toast({ ok: true, data: undefined }, 'OC 발주 완료')
}
