import type { AppSettings, AutoOrderSetting } from '../../shared/account/settings-record'
import type { CommonValue } from '../../shared/stores/order-settings'
import type { StoreSettingsView } from '../../shared/stores/store-record'
import {
  autoCancelEnabled,
  autoInvoiceEnabled,
  localAutoOrder,
  supportsOrderProcessing,
} from '../../shared/stores/store-switches'
import { distinctTitles } from '../../shared/stores/stores'
import { element } from '../ui/elements'
import { tag } from '../ui/repaint'

interface TableParts {
  stores: readonly StoreSettingsView[]
  settings: AppSettings
  withPhones: boolean
  redraw: () => void
  changeOrder: (
    store: StoreSettingsView,
    change: Partial<Pick<AutoOrderSetting, 'enabled' | 'minMarginRate'>>,
  ) => void
  changeInvoice: (store: StoreSettingsView, enabled: boolean) => void
  changeCancel: (store: StoreSettingsView, enabled: boolean) => void
  changePhone: (store: StoreSettingsView, text: string) => void
}

/** The settings of each store in one line. */
export function storesTable(parts: TableParts): HTMLElement {
  const { stores, withPhones } = parts
  const titles = [
    '스토어',
    '자동 발주',
    '마진율(%)',
    '자동 송장',
    '자동 취소',
    ...(withPhones ? ['휴대폰'] : []),
  ]
  const table = element('table', undefined, 'store-switches')
  const head = element('tr')
  for (const title of titles) {
    const cell = element('th', title)
    cell.scope = 'col'
    head.append(cell)
  }
  const [header, body] = [element('thead'), element('tbody')]
  header.append(head)
  const titleOf = distinctTitles(stores)
  body.append(...stores.map((store) => storeRow(store, titleOf(store), parts, titles.length - 1)))
  table.append(header, body)
  return table
}

function storeRow(store: StoreSettingsView, title: string, parts: TableParts, columns: number) {
  const { settings, withPhones, redraw, changeOrder, changeInvoice, changeCancel, changePhone } = parts
  const { storeId, phoneNumber = '' } = store
  const row = element('tr')
  const name = element('th', title)
  name.scope = 'row'
  row.append(name)
  const add = (control: HTMLElement | string) => {
    const cell = element('td')
    cell.append(control)
    row.append(cell)
    return cell
  }
  if (!supportsOrderProcessing(store)) {
    add('지원 예정').colSpan = columns
    return row
  }
  const { enabled, minMarginRate } = localAutoOrder(settings, store)
  add(
    smallSwitch(`auto-order:${storeId}`, `${title} 자동 발주`, enabled, (on) =>
      changeOrder(store, { enabled: on }),
    ),
  )
  add(
    marginField(`margin:${storeId}`, `${title} 마진율`, { value: minMarginRate, mixed: false }, (rate) =>
      rate === undefined ? redraw() : changeOrder(store, { minMarginRate: rate }),
    ),
  )
  const invoice = autoInvoiceEnabled(settings, storeId)
  add(smallSwitch(`auto-invoice:${storeId}`, `${title} 자동 송장`, invoice, (on) => changeInvoice(store, on)))
  const cancel = autoCancelEnabled(settings, storeId)
  add(smallSwitch(`auto-cancel:${storeId}`, `${title} 자동 취소`, cancel, (on) => changeCancel(store, on)))
  if (withPhones) {
    const field = tag(element('input'), `phone:${storeId}`)
    field.type = 'tel'
    field.ariaLabel = `${title} 휴대폰 번호`
    field.value = phoneNumber
    field.addEventListener('change', () => changePhone(store, field.value))
    add(field)
  }
  return row
}

function smallSwitch(name: string, label: string, checked: boolean, change: (enabled: boolean) => void) {
  const box = tag(element('input'), name)
  box.type = 'checkbox'
  box.role = 'switch'
  box.ariaLabel = label
  box.checked = checked
  box.addEventListener('change', () => change(box.checked))
  return box
}

/** Passes on what was typed, or undefined when the field was emptied. */
export function marginField(
  name: string,
  label: string,
  { value, mixed }: CommonValue<number>,
  change: (rate: number | undefined) => void,
): HTMLInputElement {
  const field = tag(element('input'), name)
  field.type = 'number'
  field.min = '0'
  field.max = '100'
  field.step = '1'
  field.ariaLabel = label
  field.placeholder = mixed ? '스토어마다 다름' : ''
  field.value = value === undefined ? '' : String(value)
  field.className = 'margin-field'
  field.addEventListener('change', () => change(field.value.trim() === '' ? undefined : Number(field.value)))
  return field
}
