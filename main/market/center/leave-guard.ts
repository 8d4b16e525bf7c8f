import type { Dialogs, WebWindow } from '../../../platform/shell'

/** Nobody sees the question in a hidden window, and its work would hang, so it always leaves. */
const shouldLeave = async (visible: boolean, ask: () => Promise<'leave' | 'stay'>): Promise<boolean> =>
  !visible || (await ask()) === 'leave'

/**
 * For visible windows of a seller center: asks the person before leaving a page with unsaved changes, as browsers do.
 */
export function guardCenterUnload(window: WebWindow, dialogs: Pick<Dialogs, 'ask'>) {
  window.page.onUnloadBlocked(() => shouldLeave(window.isVisible(), () => askLeave(window, dialogs)))
}

async function askLeave(parent: WebWindow, dialogs: Pick<Dialogs, 'ask'>): Promise<'leave' | 'stay'> {
  const answer = await dialogs.ask({
    parent,
    title: '페이지에서 나가기',
    message: '이 페이지에서 나가시겠습니까?',
    detail: '센터 화면에서 저장하지 않은 변경 사항은 사라질 수 있습니다.',
    buttons: ['나가기', '머무르기'],
    cancelIndex: 1,
  })
  return answer === 0 ? 'leave' : 'stay'
}
