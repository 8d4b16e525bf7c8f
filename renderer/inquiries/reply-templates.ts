/*
 * Opens a dialog with a text area for each reply template, where rows can be added and removed.
 * The rows in the page are the only working copy: saving sends their texts as one whole list and,
 * if that succeeds, hands the returned settings to `saved`.
 */
import type { AppSettings } from '../../shared/account/settings-record'
import { ANSWER_LENGTH } from '../../shared/inquiries/answer-text'
import { modal } from '../ui/dialogs/work-dialog'
import { button, element } from '../ui/elements'

/** The editor of the reply templates. It stays open after saving. */
export function editReplies(replies: readonly string[], saved: (settings: AppSettings) => void) {
  const view = modal('답변 템플릿 관리')
  const list = element('div', undefined, 'reply-rows')
  const addRow = (text: string) => {
    const row = element('div')
    const field = element('textarea')
    field.ariaLabel = '빠른 답변 문구'
    field.maxLength = ANSWER_LENGTH
    field.value = text
    row.append(
      field,
      button('삭제', () => row.remove()),
    )
    list.append(row)
    return field
  }
  for (const reply of replies) addRow(reply)
  view.body.append(
    element('p', '{상품명}, {송장번호}, {택배사}라고 쓰면 문의에 맞게 바뀝니다.', 'muted'),
    list,
    button('문구 추가', () => addRow('').focus()),
  )
  view.submit('저장', () => {
    // Read at the time of saving, in the order of the rows, so deleted rows are gone and an empty
    // one is sent as ''.
    const inquiryQuickReplies = [...list.querySelectorAll('textarea')].map(({ value }) => value)
    const save = async () => {
      const answer = await kovela.app.setSettings({ inquiryQuickReplies })
      if (answer.ok) saved(answer.data)
      return answer
    }
    return view.execute(save, undefined, '빠른 답변 저장 완료', true, true)
  })
}
