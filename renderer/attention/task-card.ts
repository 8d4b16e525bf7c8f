/*
 * Draws the card of one task: date and kind, product, the outcome per store, then the buttons that
 * fit its state. The buttons follow from two questions, whether the task failed and whether a
 * store needs work by hand, and both can hold at once. Their clicks go through the DrawerActions
 * passed in, under a key made of the action and the task id. The payload of the notice is checked
 * field by field before anything of it is shown.
 */
import { recordOf } from '../../shared/base/checks'
import { attentionText, hasManual, manualStores, NOT_IN_CENTER } from '../../shared/notices/attention'
import type { LocalTask } from '../../shared/tasks/task-record'
import { element } from '../ui/elements'
import { orderDate } from '../ui/formats'
import type { DrawerActions } from './drawer-actions'

/**
 * A type that is not listed here is shown as its raw name.
 */
const TASK_TYPE_LABELS = new Map([
  ['product.discontinued', '판매종료'],
  ['product.soldout', '품절'],
  ['option.soldout', '옵션 품절'],
  ['product.restocked', '재입고'],
  ['option.restocked', '옵션 재입고'],
  ['product.price', '가격 변경'],
  ['option.price', '옵션가 변경'],
  ['option.changed', '옵션 구성 변경'],
])

/** A failed task may be dismissed when nothing in it must be done by hand. */
export const isClearable = (task: LocalTask): boolean =>
  task.state === 'failed' && manualStores(task).length === 0

/** A stock or price to-do that the application could not finish. */
export function taskCard(
  task: LocalTask,
  actions: DrawerActions,
  labelOf: (storeId: string) => string,
): HTMLElement {
  const { notification, stores = {} } = task
  const { createdAt, type, storeId } = notification
  const card = element('article', undefined, 'attention-card')
  const label = TASK_TYPE_LABELS.get(type) ?? type
  card.append(element('p', `${orderDate(createdAt)} · ${label}`, 'muted small-text digits'))
  const product = productOf(task)
  if (product.line) card.append(element('h4', product.line))

  // A notice about one store names just that store. Otherwise each store gets a line with its
  // result, except those skipped for the reason NOT_IN_CENTER. A store skipped for another reason
  // stays listed.
  const perStore = storeId
    ? []
    : Object.entries(stores).filter(
        ([, { state, result }]) => state !== 'skipped' || result !== NOT_IN_CENTER,
      )
  if (storeId) card.append(element('p', labelOf(storeId), 'muted'))
  for (const [id, { result }] of perStore)
    card.append(element('p', `${labelOf(id)}: ${result ?? ''}`, 'text muted'))

  const failed = task.state === 'failed'
  // With store lines present, a task that hasn't failed needs no text of its own, as the lines
  // tell it. A failed one adds its overall result below them.
  const text = perStore.length === 0 ? attentionText(task) : failed ? task.result : ''
  if (text) card.append(element('p', text, failed ? 'text error' : 'text'))
  const buttons = element('div', undefined, 'button-row in-row')
  // Empty pieces drop out, so a task without product or store is still named by its label.
  const subject = [product.line, label, storeId && labelOf(storeId)].filter(Boolean).join(', ')
  for (const made of taskButtons(task, product, actions, labelOf)) {
    // Other cards have buttons with the same text.
    made.ariaLabel = `${made.textContent} — ${subject}`
    buttons.append(made)
  }
  card.append(buttons)
  return card
}

function taskButtons(
  task: LocalTask,
  { line, itemKey }: Product,
  actions: DrawerActions,
  labelOf: (storeId: string) => string,
): HTMLButtonElement[] {
  const { taskId, notification } = task
  const failed = task.state === 'failed'
  const buttons: HTMLButtonElement[] = []
  if (hasManual(task)) {
    for (const [storeId, { url }] of manualStores(task)) {
      const label = notification.storeId ? '센터에서 처리' : `센터에서 처리 · ${labelOf(storeId)}`
      const open = () => kovela.notifications.open(taskId, storeId)
      // A store without an address gets no link, but the button below that reports the work as
      // done appears all the same.
      if (url) buttons.push(actions.button(label, `open:${taskId}:${storeId}`, open))
    }
    buttons.push(actions.button('처리했음', `done:${taskId}`, () => kovela.notifications.done(taskId)))
  }
  // Removal needs an item key, and is offered only where the task failed or waits for work by
  // hand.
  if (itemKey !== undefined && (hasManual(task) || failed)) {
    const question = `${line}\n\n이 상품을 스토어 센터에서 삭제할까요? 판매된 적 있는 상품은 지우지 않고 품절(재고 0)로 둡니다. 삭제한 상품은 되돌릴 수 없습니다.`
    const remove = () => kovela.notifications.removeProduct(taskId)
    const made = actions.button('상품 삭제', `remove:${taskId}`, remove, { question, busyLabel: '삭제 중…' })
    made.classList.add('quiet')
    buttons.push(made)
  }
  if (failed) {
    buttons.push(actions.button('다시 시도', `retry:${taskId}`, () => kovela.notifications.retry([taskId])))
  }
  // A failed task with manual stores can be retried but not cleared, since clearing would hide
  // work that is still to be done.
  if (isClearable(task)) {
    const made = actions.button('지우기', `dismiss:${taskId}`, () => kovela.notifications.dismiss([taskId]))
    made.classList.add('quiet')
    buttons.push(made)
  }
  return buttons
}

interface Product {
  line: string
  itemKey?: string
}

/** Reads the product from the backend's notice. Nothing guarantees its fields or their types. */
function productOf({ notification: { payload } }: LocalTask): Product {
  const { productName, itemKey } = recordOf(payload)
  // Each field is judged by itself. A name of Cup with the number 42 as key gives the line Cup and
  // no key, and so no removal button.
  const texts = [productName, itemKey].filter((text) => typeof text === 'string' && text !== '')
  return { line: texts.join(' · '), itemKey: typeof itemKey === 'string' ? itemKey : undefined }
}
