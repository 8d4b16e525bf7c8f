import type { IpcResult } from '../../shared/bridge-contract/define'
import type { OrderSheet, OrderSheetProduct } from '../../shared/orders/order-line'
import { ask } from './bridge'
import { button, element } from './elements'
import { toast } from './dialogs/toast'
import type { WorkDialog } from './dialogs/work-dialog'

/** The receiver of one order, for buying from a supplier by hand. */
export function sheetEntries(sheet: OrderSheet): [label: string, value: string][] {
  const ofProducts = (value: (product: OrderSheetProduct) => string | number) =>
    sheet.products.map((product) => String(value(product) ?? '')).join(' / ')
  const base = sheet.receiverDisplayBaseAddress ?? ''
  const detail = sheet.receiverDisplayDetailAddress ?? ''
  const entries: [string, string | undefined][] = [
    ['수취인', sheet.receiverName],
    ['연락처', sheet.receiverTelNo1],
    ['연락처2', sheet.receiverTelNo2],
    ['우편번호', sheet.receiverZipCode],
    ['주소(통합)', sheet.receiverIntegratedAddress || `${base} ${detail}`.trim()],
    ['기본주소', base],
    ['상세주소', detail],
    ['배송메모', sheet.productOrderMemo],
    ['개인통관고유부호', sheet.individualCustomUniqueCode],
    ['상품명', ofProducts(({ productName }) => productName)],
    ['옵션', ofProducts(({ option }) => option)],
    ['수량', ofProducts(({ quantity }) => quantity)],
    ['상품코드', ofProducts(({ sellerProductCode }) => sellerProductCode)],
    ['주문번호', sheet.orderNo],
  ]
  return entries.map(([label, value]) => [label, value ?? ''])
}

/** One row of 14 cells for a spreadsheet. */
export const sheetCells = (sheet: OrderSheet): string[] => sheetEntries(sheet).map(([, value]) => value)

/** Loads the sheet into the container. In a work dialog, its copy buttons go into the footer. */
export async function appendSheet(
  container: HTMLElement,
  storeId: string,
  orderNo: string,
  view?: WorkDialog,
): Promise<void> {
  container.append(element('p', '배송지 정보를 불러오는 중…', 'sheet-to-come muted'))
  const answer = await ask(kovela.orders.getSheet(storeId, orderNo))
  if (!container.isConnected) return
  container.replaceChildren()
  if (!answer.ok) {
    toast(answer)
    container.append(element('p', answer.error.message, 'error'))
    return
  }
  const status = element('span', undefined, 'muted')
  status.role = 'status'
  /** `place` puts the outcome beside the pressed button. */
  const copy = async (copying: Promise<IpcResult>, place: () => void) => {
    const copied = await ask(copying)
    if (!container.isConnected) return
    place()
    status.textContent = copied.ok ? '복사됨' : copied.error.message
    // The button may have been pressed while the edge of the list cut it.
    status.scrollIntoView({ block: 'nearest', behavior: 'instant' })
  }
  const entries = sheetEntries(answer.data)
  const rows = element('dl', undefined, 'sheet-rows')
  for (const [label, value] of entries) {
    const content = element('dd')
    content.append(element('span', value || '—'))
    if (value) {
      const one = button('복사', () => copy(kovela.app.copyText(value), () => one.before(status)))
      one.ariaLabel = `${label} 복사`
      content.append(one)
    }
    const row = element('div')
    row.append(element('dt', label), content)
    rows.append(row)
  }
  container.append(rows)
  const copyAll = () =>
    // Before all other buttons there: none of them moves.
    copy(kovela.app.copyText(entries.map((entry) => entry.join(': ')).join('\n')), () =>
      whole.parentElement?.prepend(status),
    )
  const copyForExcel: HTMLButtonElement = button('엑셀용 복사', () =>
    copy(kovela.app.copyTable([sheetCells(answer.data)]), () => copyForExcel.after(status)),
  )
  const whole = view?.submit('전체 복사', copyAll) ?? button('전체 복사', copyAll)
  if (view === undefined) {
    const foot = element('div', undefined, 'button-row sheet-foot')
    foot.append(whole, copyForExcel)
    container.append(foot)
  } else view.auxiliary.append(copyForExcel)
}
