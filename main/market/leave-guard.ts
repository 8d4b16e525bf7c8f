import type { Dialogs, WebWindow } from '../../platform/shell'

/** A hidden window always leaves: nobody sees the question, and its work would stand still. */
export const shouldLeave = async (visible: boolean, ask: () => Promise<'leave' | 'stay'>): Promise<boolean> =>
  !visible || (await ask()) === 'leave'

/** For windows of a seller center: a page that wants to keep the person gets the question that browsers ask. */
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
