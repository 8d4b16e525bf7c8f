/*
 * Takes a bulk action from the list of its targets to the outcome of each. For 'oc', `preview`
 * comes first and notes in `cautions` what speaks against an order; `buyAll` reads the same map
 * later and skips those orders. On submit, `run` passes the targets to `carryOut`, whose reports
 * go both to the table and into `outcomes`, from which the closing totals are counted. The
 * progress area also holds the wish to stop, which the run asks for between its requests.
 */
import type { IpcResult } from '../../../shared/bridge-contract'
import { isLineAction, marketActions } from '../../../shared/orders/actions/market-actions'
import { modal } from '../../ui/dialogs/work-dialog'
import { button, element } from '../../ui/elements'
import { inSlices } from '../../ui/lists/slices'
import { previewOf } from './bulk-previews'
import { type BulkRun, buyAll, copyAll, registerAll, sendAll } from './bulk-runs'
import { bulkTable } from './bulk-table'
import type { BulkAction, BulkExclusion, BulkPlan, BulkTarget } from './bulk-targets'
import type { OutcomeState } from './line-outcomes'
import { SilentStores } from './silent-stores'

/** Shows what will be done with the ticked orders, does it on request, and tells what became of each. */
export function bulkDialog({ kind, label, verb, empty }: BulkAction, { targets, excluded }: BulkPlan): void {
  const view = modal(`${label} — ${targets.length}건`, { wide: true })
  const progress = runProgress()
  view.heading.append(progress.element)
  const table = bulkTable(kind, label, targets)
  const left = exclusions()
  left.show(excluded)
  const previews = element('ul', undefined, 'bulk-previews')
  if (targets.length > 0) view.body.append(table.element)
  view.body.append(previews, left.element)
  // Without targets there is neither a table nor a submit button, just the reason and the lines
  // left out.
  if (targets.length === 0) {
    progress.say(empty)
    view.finish()
    return
  }
  progress.say(`대상 주문 ${targets.length}건 · 제외 상품주문 ${excluded.length}건`)
  if (isLineAction(kind)) {
    view.body.append(element('p', marketActions[kind].caution, 'alert warning bulk-caution'))
  }

  // Shared with `buyAll`, which looks into it only during the run, when the previews are in. An
  // empty string lets the order be bought; a missing entry counts as a caution.
  const cautions = new Map<BulkTarget, string>()
  const runs = { invoice: registerAll, oc: buyAll(cautions), copy: copyAll }
  const carryOut: BulkRun = isLineAction(kind) ? sendAll(kind) : runs[kind]
  const submit = view.submit(`${targets.length}건 ${verb} 진행`, async () => {
    submit.disabled = true
    submit.textContent = kind === 'invoice' ? '등록 중…' : '처리 중…'
    await view.execute(run, undefined, '일괄 처리 결과를 확인하세요.', true, true)
    submit.textContent = '처리 완료'
    // It would lie over the results now.
    view.body.querySelector('.bulk-caution')?.remove()
    view.finish()
  })
  // Not awaited, but `preview` disables the button before its first pause, so no purchase can
  // start until all previews are in.
  if (kind === 'oc') void preview()

  async function preview() {
    submit.disabled = true
    // Hundreds of orders take minutes. Closing the dialog stops it.
    progress.start('주문별 미리보기 확인 중…', { stoppable: false })
    await table.drawn
    // One for the whole pass, so that what a store's first orders met with counts for its later
    // ones.
    const silent = new SilentStores()
    try {
      for (const target of targets) {
        // The supplier answers one request at a time.
        const { caution, text } = await previewOf(target, silent)
        // The dialog may have been closed during the request. Then nothing more is asked or drawn.
        if (!view.dialog.open) return
        cautions.set(target, caution)
        progress.count(cautions.size, targets.length)
        table.say(target, caution ? `제외 · ${caution}` : '미리보기 확인 완료', caution !== '')
        previews.append(element('li', text, caution ? 'alert warning' : 'muted'))
        // This counts lines, not orders: a caution on an order with two lines adds two entries.
        // The order itself stays among the targets, and the run reports it as skipped.
        if (caution) excluded.push(...target.lines.map((line) => ({ line, reason: caution })))
      }
    } catch {
      // A refused preview is just a caution for its order. An exception ends the whole purchase:
      // with the button gone, nothing can be bought from this dialog.
      if (!view.dialog.open) return
      progress.end('미리보기를 불러오지 못했습니다. 일괄 발주를 중단합니다.')
      submit.remove()
      view.finish()
      return
    }
    left.show(excluded)
    // Of four previews with one caution, three count, and the title and the button then say 3건.
    const count = Array.from(cautions.values()).filter((caution) => caution === '').length
    view.title.textContent = `${label} — ${count}건`
    progress.end(
      `발주 가능 ${count}건 · 제외 상품주문 ${excluded.length}건 · 경고·오류 주문은 발주하지 않습니다.`,
    )
    submit.textContent = `${count}건 ${verb} 진행`
    submit.disabled = false
    if (count > 0) return
    submit.remove()
    view.finish()
  }

  async function run(): Promise<IpcResult> {
    const outcomes = new Map<BulkTarget, Set<OutcomeState>>()
    const report = (target: BulkTarget, state: OutcomeState, reason: string, productOrderNo?: string) => {
      table.report(target, state, reason, productOrderNo)
      // An order may be reported once for each of its lines. The set keeps every state it came to,
      // and the order still counts once in the progress.
      outcomes.set(target, (outcomes.get(target) ?? new Set()).add(state))
      progress.count(outcomes.size, targets.length)
    }
    await table.drawn
    progress.start(kind === 'invoice' ? '등록 중…' : '처리 중…')
    await carryOut(targets, {
      begin: (begun) => inSlices(begun, (target) => table.say(target, '처리 중…')),
      report,
      async reportLines(own, lines) {
        // Outcomes come back by line number, so this leads from a line to its order. An outcome
        // with a number that none of these orders has is dropped.
        const owners = new Map(
          own.flatMap((target) =>
            target.lines.map(({ productOrderNo }) => [productOrderNo, target] as const),
          ),
        )
        await inSlices(lines, ({ productOrderNo, state, reason }) => {
          const target = owners.get(productOrderNo)
          if (target !== undefined) report(target, state, reason, productOrderNo)
        })
      },
      // The session may end meanwhile, and the dialog with it.
      isStopped: () => progress.isStopped() || !view.dialog.open,
    })
    // An order with a done and a failed line becomes 'failed', one with a done and a skipped line
    // 'done'. So the four totals add up to the number of reported orders.
    const worst = Array.from(outcomes.values(), (states) => severity.find((state) => states.has(state)))
    const count = (state: OutcomeState) => worst.filter((one) => one === state).length
    const text = `처리 완료 · 성공 ${count('done')} · 실패 ${count('failed')} · 확인 필요 ${count('uncertain')} · 건너뜀 ${count('skipped')}`
    progress.end(text)
    // Skipped orders do not make the run a failure, but uncertain ones do, as the seller has to
    // look them up.
    const isGood = count('failed') + count('uncertain') === 0
    return isGood
      ? { ok: true, data: undefined }
      : { ok: false, error: { code: 'BULK_PARTIAL', message: text } }
  }
}

/** An order counts once, by the first of these that one of its lines has come to. */
const severity: readonly OutcomeState[] = ['failed', 'uncertain', 'done', 'skipped']

/** How far the run has got, and the way to stop it. It stands above the list, which scrolls. */
function runProgress() {
  const area = element('div', undefined, 'bulk-progress')
  const text = element('p', undefined, 'muted')
  text.role = 'status'
  const count = element('p', undefined, 'muted digits')
  const bar = element('div', undefined, 'progress-bar')
  const filled = element('div')
  bar.append(filled)
  let stopped = false
  const stop = button('중단', () => {
    // This cancels nothing by itself. The run reads the flag before its next request, and it is
    // never reset, so a stop holds for the rest of the dialog.
    stopped = stop.disabled = true
    text.textContent = '중단하는 중… 이미 보낸 요청은 끝까지 확인합니다.'
  })
  stop.className = 'in-row'
  area.append(text, count, stop, bar)
  // Unless told otherwise, the stop button comes and goes with the bar. The preview shows the bar
  // without it. Each call also sets the count and the bar back to nothing.
  const running = (is: boolean, stoppable = is) => {
    count.hidden = bar.hidden = !is
    stop.hidden = !stoppable
    count.textContent = ''
    filled.style.width = '0'
  }
  running(false)
  return {
    element: area,
    say: (said: string) => (text.textContent = said),
    start(said: string, { stoppable = true } = {}) {
      text.textContent = said
      running(true, stoppable)
    },
    count(done: number, all: number) {
      count.textContent = `${done}/${all}`
      // 2 of 4 gives 50%. `all` is not 0 here, as a dialog without targets ends before any
      // counting.
      filled.style.width = `${(done / all) * 100}%`
    },
    end(said: string) {
      text.textContent = said
      running(false)
    },
    isStopped: () => stopped,
  }
}

/** The lines that are left out. They are drawn when the seller unfolds them. */
function exclusions() {
  const section = element('details', undefined, 'bulk-exclusions')
  const summary = element('summary')
  const list = element('ul')
  section.append(summary, element('p', '아래 상품주문은 실행 대상에서 제외합니다.', 'muted'), list)
  let shown: readonly BulkExclusion[] = []
  const draw = () =>
    list.replaceChildren(
      ...(section.open ? shown : []).map(({ line: { storeTitle, orderNo, productOrderNo }, reason }) =>
        element('li', `${storeTitle} · 주문 ${orderNo} · 상품주문 ${productOrderNo} · ${reason}`),
      ),
    )
  section.addEventListener('toggle', draw)
  return {
    element: section,
    show(excluded: readonly BulkExclusion[]) {
      // Copied, because `preview` adds to the array it passes here. Unfolding the section
      // meanwhile would otherwise list more lines than the summary counts.
      shown = [...excluded]
      summary.textContent = `제외 ${shown.length}건`
      section.hidden = shown.length === 0
      draw()
    },
  }
}
