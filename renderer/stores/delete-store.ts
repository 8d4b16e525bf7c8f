import { element } from '../ui/elements'
import { field } from '../ui/fields'
import { modal } from '../ui/dialogs/work-dialog'

/** Deletes a store once the seller has written its name. `deleted` is called when the dialog has closed. */
export function askDelete({ storeId, title }: { storeId: string; title: string }, deleted: () => void): void {
  const view = modal('스토어 삭제', { meta: title })
  const name = element('input')
  name.autocomplete = 'off'
  view.body.append(
    element('p', '되돌릴 수 없습니다. lumaro 웹·배치에서도 이 스토어가 사라집니다.', 'alert danger'),
    element('p', `삭제하려면 스토어 이름(${title})을 정확히 입력하세요.`),
    field('삭제할 스토어 이름', name),
  )
  const submit = view.submit('스토어 삭제', remove, true)

  async function remove() {
    let isGone = false
    const request = () => kovela.stores.delete(storeId)
    await view.execute(request, () => (isGone = true), '스토어를 삭제했습니다.', true)
    if (isGone) deleted()
  }

  const judge = () => (submit.disabled = title === '' || name.value !== title)
  name.addEventListener('input', judge)
  judge()
  name.focus()
}
