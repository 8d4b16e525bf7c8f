import { outside } from '../../../shared/base/outside-text'
import type { IpcResult } from '../../../shared/bridge-contract'
import { lineFlags, type WorkGroup } from '../../../shared/orders/workboard'
import type { OwnerclanCandidate } from '../../../shared/ownerclan/match-record'
import type { OwnerclanOrderPreview } from '../../../shared/ownerclan/order-results'
import { button, element } from '../../ui/elements'
import { holdFocus } from '../../ui/dialogs/hold-focus'
import { field } from '../../ui/fields'
import { money } from '../../ui/formats'
import { repaint } from '../../ui/repaint'
import { SETTLE_MS } from '../../ui/settle'
import { goodsText } from '../line-text'
import { warningOfSecondPurchase } from './bought-elsewhere'
import { resultArea } from './line-outcomes'
import { popup, refreshStore, sheetDialog } from './order-popup'
import { candidateTable } from './supplier-candidates'
import { methodCards, type SupplierMethod } from './supplier-methods'
import { previewBlocks, previewFailure } from './supplier-preview'

const NO_ANSWER = '처리 결과를 확인하지 못했습니다. 주문 상태를 확인하세요.'
const NEWLY_FOUND =
  '이 수취인의 새 오너클랜 주문이 확인되었습니다. 주문 목록을 새로 불러온 뒤 연결 여부를 확인하세요.'

const done: Record<SupplierMethod, string> = {
  link: 'OC 주문 연결 완료',
  new: 'OC 발주 완료',
  external: '직접 발주로 표시했습니다',
}

/**
 * Settles an order with the supplier: by a purchase that exists, a new one, or one made elsewhere. A possible second
 * purchase is confirmed only by a seller who has seen what speaks against it and then chosen to buy.
 */
export function supplierDialog(group: WorkGroup): void {
  const { storeId, orderNo } = group.representative
  const lines = group.lines.filter((line) => {
    const { actionable, claim, supplierOrdered } = lineFlags(line)
    return actionable && claim === undefined && !supplierOrdered
  })
  const ownerclanLines = lines.filter((line) => lineFlags(line).supplier === 'ownerclan')
  const numbers = ownerclanLines.map(({ productOrderNo }) => productOrderNo)
  const candidates = candidatesOf(group)
  const isDoubtful = ownerclanLines.some(({ ownerclan }) =>
    ['review', 'suspect'].includes(ownerclan?.state ?? ''),
  )

  /** Undefined until it is known whether the order can be bought: nobody may mark it as bought by just pressing Enter. */
  let method: SupplierMethod | undefined =
    candidates.length > 0 ? 'link' : numbers.length > 0 ? undefined : 'external'
  /** The seller has decided for a way, so the preview no longer changes it. */
  let chosen = false
  /** The seller's last decision was to buy. */
  let explicitNew = false
  /** The order can be bought. */
  let ready = false
  /** The dialog has just turned to buying, while the seller may have been about to press the button. */
  let settling = false
  let running = false
  let finished = false
  /** Nobody knows what became of an earlier attempt to buy. */
  let uncertain = false
  /** The preview shows that the same goods went to a receiver of this name. It may be a second order, or a namesake. */
  let alike = false
  const selected = new Set<string>()

  const view = popup(group, 'oc-order', '발주')
  view.auxiliary.prepend(button('주문정보 복사', () => sheetDialog(group)))
  const cards = methodCards(
    [
      {
        method: 'link',
        title: '기존 OC 주문 연결',
        description: `이 수취인의 주문일 이후 오너클랜 주문 ${candidates.length}건`,
        status: candidates.length > 0 ? '연결할 주문을 선택하세요' : '연결할 주문 없음',
      },
      ...(numbers.length > 0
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
    ],
    (next) => {
      method = next
      chosen = true
      explicitNew = next === 'new'
      update()
    },
  )

  const link = element('fieldset')
  if (candidates.length > 0) {
    link.append(
      candidateTable(candidates, lines, (purchaseId, isTicked) => {
        if (isTicked) selected.add(purchaseId)
        else selected.delete(purchaseId)
        update()
      }),
    )
  }
  const buy = element('div', undefined, 'purchase')
  const notice = element('p', undefined, 'alert warning')
  const preview = element('div', undefined, 'purchase')
  const doubt = element('p', undefined, 'alert warning')
  buy.append(notice, preview, doubt)
  notice.hidden = candidates.length === 0
  notice.textContent = `이 수취인의 기존 OC 주문 ${candidates.length}건이 있습니다. 대체 발주가 아니라면 새로 발주하세요.`
  const external = element('fieldset')
  const memo = element('input')
  memo.maxLength = 200
  memo.placeholder = '예: 쿠팡에서 구매'
  memo.ariaLabel = '직접 발주 메모'
  external.append(field('메모 (선택)', memo), element('p', '개인정보는 입력하지 마세요', 'muted small-text'))
  const panels: Record<SupplierMethod, HTMLElement> = { link, new: buy, external }

  const products = element('ul', undefined, 'order-products scroll')
  products.append(
    ...lines.map((line) =>
      element('li', `${lines.length > 1 ? `${outside(line.productName)} · ` : ''}${goodsText(line)}`),
    ),
  )
  const results = resultArea()
  view.body.append(products, cards.element, link, buy, external, results)
  view.body.classList.toggle('with-bill', numbers.length > 0)

  const submit = view.submit('', async () => {
    const current = method
    if (submit.disabled || current === undefined) return
    const giveBackFocus = holdFocus(view.dialog)
    running = true
    chosen = true
    results.replaceChildren()
    update()
    await view.execute(() => answered(works[current]), undefined, done[current], true)
    running = false
    update()
    giveBackFocus()
    if (finished) view.finish()
  })

  const labels: Record<SupplierMethod, () => string> = {
    link: () => `선택한 주문 연결 (${selected.size})`,
    new: () => 'OC 발주',
    external: () => '직접 발주로 표시',
  }
  const canRun: Record<SupplierMethod, () => boolean> = {
    link: () => selected.size > 0,
    new: () => ready && (!(uncertain || alike) || explicitNew),
    external: () => lines.length > 0,
  }
  const canChoose: Record<SupplierMethod, () => boolean> = {
    link: () => candidates.length > 0,
    new: () => ready,
    external: () => true,
  }

  function update() {
    cards.show(method, (one) => !finished && canChoose[one]())
    for (const [one, panel] of Object.entries(panels)) panel.hidden = one !== method
    link.disabled = external.disabled = finished
    doubt.hidden = !(uncertain || (alike && !explicitNew))
    doubt.textContent = uncertain
      ? '이전 발주 결과를 오너클랜에서 확인한 뒤 ‘새로 OC 발주’를 다시 선택하세요.'
      : '중복이 아니면 위의 ‘새로 OC 발주’를 한 번 더 선택하세요.'
    submit.textContent = running ? '처리 중…' : labels[method ?? 'new']()
    submit.disabled =
      finished || running || (settling && !chosen) || method === undefined || !canRun[method]()
  }
  update()
  if (numbers.length > 0) {
    void showPreview()
    void warningOfSecondPurchase(ownerclanLines).then((warning) =>
      repaint(view.dialog, () => external.append(...warning)),
    )
  }

  async function showPreview() {
    let answer
    try {
      answer = await kovela.actions.previewOwnerclanOrder(storeId, orderNo, numbers)
    } catch {
      cards.say('new', '오너클랜 미리보기를 불러오지 못했습니다.', true)
      return
    }
    if (!view.dialog.open) return
    if (!answer.ok) {
      cards.say('new', previewFailure(answer.error), true)
      preview.replaceChildren(...stockHint(answer.error))
      return
    }
    const { data } = answer
    // A press on the button that stands there now must not become one on another.
    repaint(view.dialog, () => takePreview(data))
  }

  function takePreview(data: OwnerclanOrderPreview) {
    ready = true
    uncertain = data.warnings.some(({ code }) => code === 'OC_UNCERTAIN')
    alike = data.warnings.some(({ code }) => code === 'OC_DUPLICATE_SUSPECT')
    cards.say('new', `원가 ${money(data.cost)} · 마진 ${money(data.margin)}`)
    preview.replaceChildren(...previewBlocks(data))
    if (candidates.length === 0) {
      const warning = data.warnings.find(({ code }) => code !== 'OC_UNCERTAIN')
      notice.hidden = warning === undefined
      notice.textContent = warning?.message ?? ''
      if (!chosen) turnToBuying()
    }
    update()
  }

  function turnToBuying() {
    method = 'new'
    settling = true
    setTimeout(() => {
      settling = false
      update()
    }, SETTLE_MS)
  }

  const tell = (text: string, className: string) => results.append(element('p', text, className))

  async function answered(work: () => Promise<IpcResult>): Promise<IpcResult> {
    try {
      return await work()
    } catch {
      tell(NO_ANSWER, 'alert danger')
      return { ok: false, error: { code: 'SUPPLIER_RESULT', message: NO_ANSWER } }
    }
  }

  function succeed() {
    finished = true
    refreshStore(group)
  }

  const works: Record<SupplierMethod, () => Promise<IpcResult>> = {
    async link() {
      const wanted = [...selected]
      const answer = await kovela.actions.linkOwnerclanOrders(storeId, orderNo, wanted)
      if (!answer.ok) {
        tell(answer.error.message, 'alert danger')
        return answer
      }
      const { linked, failed } = answer.data
      const reasons = new Map(failed.map(({ purchaseId, reason }) => [purchaseId, reason]))
      const others = wanted.filter((purchaseId) => !linked.includes(purchaseId))
      for (const purchaseId of linked) tell(`OC 주문 ${purchaseId}: 연결 ✓`, 'done')
      for (const purchaseId of others) {
        tell(`OC 주문 ${purchaseId}: 실패 · ${reasons.get(purchaseId) ?? NO_ANSWER}`, 'alert danger')
      }
      if (linked.length > 0) succeed()
      if (others.length === 0) return answer
      const message = `${linked.length}건 연결 · ${others.length}건 실패 · 결과를 확인하세요.`
      return { ok: false, error: { code: 'OC_LINK_PARTIAL', message } }
    },

    async external() {
      const all = lines.map(({ productOrderNo }) => productOrderNo)
      const answer = await kovela.actions.markSupplierOrdered(storeId, all, memo.value)
      if (answer.ok) {
        tell('발주 ✓ (직접) · 송장은 나중에 직접 입력하세요.', 'done')
        succeed()
      } else tell(answer.error.message, 'alert danger')
      return answer
    },

    async new() {
      const answer = await kovela.actions.placeOwnerclanOrder(storeId, orderNo, numbers, {
        confirmDuplicate: explicitNew && (candidates.length > 0 || isDoubtful || alike),
        confirmUncertain: explicitNew && uncertain,
      })
      if (answer.ok) {
        tell(`OC 발주 ✓ · 주문 ${answer.data.purchaseIds.join(', ')}`, 'done')
        // The main process has the store read again, once the seller pauses.
        finished = true
        return answer
      }
      const { code, message } = answer.error
      tell(message, 'alert danger')
      results.append(...stockHint(answer.error))
      if (code === 'OC_UNCERTAIN') {
        uncertain = true
        explicitNew = false
      } else if (code === 'OC_ALREADY_PLACED' || code === 'OC_MANUAL_ORDERED') {
        ready = false
        cards.say('new', message, true)
      } else if (code === 'OC_DUPLICATE_SUSPECT') {
        ready = false
        cards.say('new', NEWLY_FOUND, true)
        refreshStore(group)
      }
      return answer
    },
  }

  function candidatesOf({ lines: all }: WorkGroup): OwnerclanCandidate[] {
    const open = all
      .filter((line) => lines.includes(line))
      .flatMap(({ ownerclan }) => ownerclan?.candidates ?? [])
    return Array.from(new Map(open.map((one) => [one.purchaseId, one])).values())
  }
}

/** Says that a sold-out product has been, or will be, reported to the supplier. */
const stockHint = ({ stockReportHint: hint }: Record<string, unknown>) =>
  typeof hint === 'string' ? [element('p', hint, 'muted')] : []
