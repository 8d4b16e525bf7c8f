import { isAppManaged } from '../../shared/stores/stores'
import { modal } from '../ui/dialogs/work-dialog'
import { element } from '../ui/elements'
import { checkbox } from '../ui/fields'
import { guideLink } from '../ui/guide-link'
import { hasTray } from './app-settings'
import type { Home } from './home-parts'

/**
 * Asks once whether the application starts with the computer, and leads a seller without a store to adding the first.
 * `listed` resolves when the list of stores has arrived, with false if it couldn't be read.
 */
export async function firstRun(home: Home, listed: Promise<boolean>) {
  const question = home.settings.launchAtLoginAsked ? undefined : askLaunchAtLogin(home)
  if (!(await listed) || home.data.stores.some(isAppManaged)) return
  if (!home.go('stores', { add: true })) return
  const guide = () => {
    if (home.isCurrent()) showFirstStoreGuide()
  }
  if (question?.open) question.addEventListener('close', guide, { once: true })
  else guide()
}

/** The checkbox is saved however the dialog is closed, unless the end of the session closes it. */
function askLaunchAtLogin({ settings, isCurrent, saveSettings }: Home): HTMLDialogElement {
  const view = modal('컴퓨터를 켜면 코벨라를 자동으로 실행할까요?')
  const choice = checkbox('컴퓨터를 켜면 코벨라 자동 실행', settings.launchAtLogin)
  view.body.append(
    element(
      'p',
      '자동 발주·송장 등록·상품 채우기는 코벨라가 켜져 있을 때만 동작합니다. 켜 두면 컴퓨터를 다시 시작해도 놓치지 않습니다.',
      'muted',
    ),
    choice.label,
    element(
      'p',
      `${hasTray() ? '자동 실행되면 창은 띄우지 않고 트레이(메뉴 막대)에서 조용히 시작합니다. ' : ''}나중에 앱 설정에서 바꿀 수 있습니다.`,
      'muted',
    ),
  )
  view.submit('확인', view.close)
  view.dialog.addEventListener('close', () => {
    if (isCurrent()) void saveSettings({ launchAtLogin: choice.box.checked, launchAtLoginAsked: true })
  })
  return view.dialog
}

const steps = [
  [
    '스토어 추가 (지금 화면)',
    '마켓(스마트스토어·토스쇼핑·11번가)을 고르고 판매자센터에 로그인한 뒤, 연결할 스토어를 선택해 추가합니다.',
  ],
  [
    '남은 설정 끝내기',
    '스토어를 추가하면 오른쪽 위 「할 일」 버튼에 남은 설정이 나옵니다. 「설정하기」를 누르면 입력할 곳으로 바로 옮겨 줍니다 — 오너클랜 계정 연결 → 출고지·반품지 → 주문 알림 휴대폰 → 상품 등록 설정. 끝난 설정은 목록에서 사라집니다.',
  ],
  ['끝', '모든 단계를 마치면 주문 수집·자동 발주·송장 등록·상품 등록이 자동으로 돌아갑니다.'],
] as const

function showFirstStoreGuide(): void {
  const view = modal('코벨라 시작하기')
  const list = element('ol', undefined, 'guide-steps')
  for (const [title, text] of steps) {
    const step = element('li')
    step.append(element('strong', title), element('p', text, 'muted'))
    list.append(step)
  }
  view.body.append(
    element('p', '아직 연결된 스토어가 없습니다. 아래 순서대로 한 단계씩 따라 하면 됩니다.'),
    list,
  )
  view.auxiliary.append(guideLink('quick-start', '빠른 시작 가이드'))
  view.submit('스토어 추가 시작', view.close)
}
