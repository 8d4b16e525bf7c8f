import { outside } from '../../../shared/base/outside-text'
import type { IpcResult } from '../../../shared/bridge-contract'
import { lineFlags, type WorkGroup } from '../../../shared/orders/workboard'
import { button, element } from '../../ui/elements'
import { holdFocus } from '../../ui/dialogs/hold-focus'
import { SETTLE_MS } from '../../ui/settle'
import { goodsText } from '../line-text'
import { elsewherePanel } from './bought-elsewhere'
import { resultArea } from './line-outcomes'
import { popup, sheetDialog } from './order-popup'
import { linkPanel } from './supplier-candidates'
import {
  type MethodCard,
  methodCards,
  type MethodPanel,
  NO_ANSWER,
  type SupplierMethod,
  tell,
  type UnsettledOrder,
} from './supplier-methods'
import { purchasePanel } from './supplier-purchase'

const done: Record<SupplierMethod, string> = {
  link: 'OC 주문 연결 완료',
  new: 'OC 발주 완료',
  external: '직접 발주로 표시했습니다',
}

/** Settles an order with the supplier: by a purchase that exists, a new one, or one made elsewhere. */
export function supplierDialog(group: WorkGroup): void {
  const order = unsettled(group)
  const { lines, ownerclanLines, candidates } = order
  const isBuyable = ownerclanLines.length > 0

  /** Undefined until it is known whether the order can be bought: nobody may mark it as bought by just pressing Enter. */
  let method: SupplierMethod | undefined = candidates.length > 0 ? 'link' : isBuyable ? undefined : 'external'
  /** The seller has decided for a method, so the preview no longer changes it. */
  let chosen = false
  /** The dialog has just turned to buying, while the seller may have been about to press the button. */
  let settling = false
  let running = false
  let finished = false

  const view = popup(group, 'oc-order', '발주')
  view.auxiliary.prepend(button('주문정보 복사', () => sheetDialog(group)))
  const cards = methodCards(cardsFor(order), (next) => {
    method = next
    chosen = true
    purchase.decided(next === 'new')
    update()
  })
  const results = resultArea()
  const methodView = { dialog: view.dialog, results, update, settled: () => void (finished = true) }
  const purchase = purchasePanel(order, {
    ...methodView,
    say: (text, isError) => cards.say('new', text, isError),
    offer: () => {
      if (!chosen) turnToBuying()
    },
  })
  const panels: Record<SupplierMethod, MethodPanel> = {
    link: linkPanel(order, methodView),
    new: purchase,
    external: elsewherePanel(order, methodView),
  }

  const products = element('ul', undefined, 'order-products scroll')
  products.append(
    ...lines.map((line) =>
      element('li', `${group.lines.length > 1 ? `${outside(line.productName)} · ` : ''}${goodsText(line)}`),
    ),
  )
  const parts = Object.values(panels).map((panel) => panel.element)
  view.body.append(products, cards.element, ...parts, results)
  view.body.classList.toggle('with-bill', isBuyable)

  const submit = view.submit('', async () => {
    if (submit.disabled || method === undefined) return
    const { run } = panels[method]
    const giveBackFocus = holdFocus(view.dialog)
    running = true
    chosen = true
    results.replaceChildren()
    update()
    await view.execute(() => answered(run), undefined, done[method], true)
    running = false
    update()
    giveBackFocus()
    if (finished) view.finish()
  })

  async function answered(work: () => Promise<IpcResult>): Promise<IpcResult> {
    try {
      return await work()
    } catch {
      tell(methodView, NO_ANSWER, 'alert danger')
      return { ok: false, error: { code: 'SUPPLIER_RESULT', message: NO_ANSWER } }
    }
  }

  function update() {
    cards.show(method, (one) => !finished && panels[one].canChoose())
    for (const [one, { element: panel }] of Object.entries(panels)) {
      panel.hidden = one !== method
      panel.disabled = finished
    }
    purchase.showDoubt()
    submit.textContent = running ? '처리 중…' : panels[method ?? 'new'].label()
    submit.disabled =
      finished || running || (settling && !chosen) || method === undefined || !panels[method].canRun()
  }

  function turnToBuying() {
    method = 'new'
    settling = true
    setTimeout(() => {
      settling = false
      update()
    }, SETTLE_MS)
  }

  update()
  if (isBuyable) void purchase.preview()
}

/** Lines with a claim, and those that were bought, are left out. */
function unsettled(group: WorkGroup): UnsettledOrder {
  const lines = group.lines.filter((line) => {
    const { actionable, claim, supplierOrdered } = lineFlags(line)
    return actionable && claim === undefined && !supplierOrdered
  })
  const candidates = lines.flatMap(({ ownerclan }) => ownerclan?.candidates ?? [])
  return {
    group,
    lines,
    ownerclanLines: lines.filter((line) => lineFlags(line).supplier === 'ownerclan'),
    candidates: Array.from(new Map(candidates.map((one) => [one.purchaseId, one])).values()),
  }
}

const cardsFor = ({ ownerclanLines, candidates }: UnsettledOrder): MethodCard[] => [
  {
    method: 'link',
    title: '기존 OC 주문 연결',
    description: `이 수취인의 주문일 이후 오너클랜 주문 ${candidates.length}건`,
    status: candidates.length > 0 ? '연결할 주문을 선택하세요' : '연결할 주문 없음',
  },
  ...(ownerclanLines.length > 0
    ? [
        {
          method: 'new' as const,
          title: '새로 OC 발주',
          description: '오너클랜 상품으로 새 주문을 만듭니다',
          status: '확인 중…',
        },
      ]
    : []),
  {
    method: 'external',
    title: '외부에서 직접 발주',
    description: '다른 곳에서 구매했으면 발주 완료로 표시합니다',
    status: '직접 표시',
  },
]
