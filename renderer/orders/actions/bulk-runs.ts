import { groupBy } from '../../../shared/base/lists'
import { SECOND } from '../../../shared/base/time'
import type { IpcResult } from '../../../shared/bridge-contract'
import { getShippingCompanyCode } from '../../../shared/orders/delivery-company'
import { type LineActionId, marketActions } from '../../../shared/orders/actions/market-actions'
import type { OrderLine } from '../../../shared/orders/order-line'
import { supplierParcel } from '../../../shared/orders/supplier-parcel'
import { sheetCells } from '../../ui/order-sheet'
import { inSlices } from '../../ui/lists/slices'
import type { BulkTarget } from './bulk-targets'
import type { LineOutcome, OutcomeState } from './line-outcomes'
import { registerLines, sendLines } from './send-lines'
import { NOT_ASKED, SilentStores } from './silent-stores'

const STOPPED = '중단하여 처리하지 않음'
const LOST = '결과 확인 실패 · 센터에서 처리 상태를 확인하세요.'
const LOST_PURCHASE = '결과 확인 실패 · 오너클랜에서 처리 상태를 확인하세요.'

/** What a run needs of the dialog that shows it. */
interface BulkView {
  /** Says that the orders are being worked on. */
  begin: (targets: readonly BulkTarget[]) => Promise<void>
  /** Tells an outcome of a whole order. */
  report: (target: BulkTarget, state: OutcomeState, reason: string) => void
  /** Tells the outcomes of single lines of these orders. */
  reportLines: (targets: readonly BulkTarget[], outcomes: readonly LineOutcome[]) => Promise<void>
  /** The seller wants no further requests. The one under way is finished. */
  isStopped: () => boolean
}

export type BulkRun = (targets: readonly BulkTarget[], view: BulkView) => Promise<void>

interface StoreWork {
  /** Why this line is not sent. */
  reasonAgainst?: (line: OrderLine) => string | undefined
  send: (storeId: string, lines: readonly OrderLine[]) => Promise<LineOutcome[]>
}

/**
 * Sends one request for each store, one after another. The stores are read again later: the next one would have to wait for
 * that.
 */
async function byStore(targets: readonly BulkTarget[], view: BulkView, work: StoreWork) {
  const stores = groupBy(targets, ({ group }) => group.representative.storeId)
  // The stores take turns.
  for (const [storeId, own] of stores) {
    if (view.isStopped()) {
      await inSlices(own, (target) => view.report(target, 'skipped', STOPPED))
      continue
    }
    await view.begin(own)
    const skipped: LineOutcome[] = []
    const lines: OrderLine[] = []
    for (const line of own.flatMap((target) => target.lines)) {
      const reason = work.reasonAgainst?.(line)
      if (reason === undefined) lines.push(line)
      else skipped.push({ productOrderNo: line.productOrderNo, state: 'skipped', reason })
    }
    await view.reportLines(own, skipped)
    if (lines.length === 0) continue
    try {
      await view.reportLines(own, await work.send(storeId, lines))
    } catch {
      // The marketplace may have done it all.
      const sent = own.filter((target) => target.lines.some((line) => lines.includes(line)))
      await inSlices(sent, (target) => view.report(target, 'uncertain', LOST))
    }
  }
}

const numbersOf = (lines: readonly OrderLine[]) => lines.map(({ productOrderNo }) => productOrderNo)

const allFailed = (lines: readonly OrderLine[], { message: reason }: { message: string }): LineOutcome[] =>
  numbersOf(lines).map((productOrderNo) => ({ productOrderNo, state: 'failed', reason }))

const withDone = (outcomes: readonly LineOutcome[], reason: string) =>
  outcomes.map((outcome) => (outcome.state === 'done' ? { ...outcome, reason } : outcome))

/** Does what needs to be told nothing but the lines. */
export const sendAll =
  (action: LineActionId): BulkRun =>
  (targets, view) =>
    byStore(targets, view, {
      async send(storeId, lines) {
        const answer = await sendLines(action, storeId, numbersOf(lines))
        return answer.ok
          ? withDone(answer.data, `${marketActions[action].name} 완료`)
          : allFailed(lines, answer.error)
      },
    })

const courierOf = (line: OrderLine) => getShippingCompanyCode(supplierParcel(line)?.courier ?? '')

export const registerAll: BulkRun = (targets, view) =>
  byStore(targets, view, {
    reasonAgainst: (line) =>
      courierOf(line) === 'UNKNOWN'
        ? '택배사를 찾지 못했습니다 · 이 주문의 ‘송장 등록’에서 고르세요.'
        : undefined,
    async send(storeId, lines) {
      const items = lines.map((line) => ({
        productOrderNo: line.productOrderNo,
        deliveryCompanyCode: courierOf(line),
        trackingNumber: supplierParcel(line)?.number ?? '',
      }))
      const confirmFirst = lines.some(({ placingOrderAt }) => !placingOrderAt)
      const answer = await registerLines(storeId, items, { confirmFirst })
      return answer.ok ? withDone(answer.data, '송장 ✓') : allFailed(lines, answer.error)
    },
  })

/** Copies the receivers of all orders at once, a spreadsheet row for each. */
export const copyAll: BulkRun = async (targets, view) => {
  const rows: { target: BulkTarget; cells: string[] }[] = []
  for (const target of targets) {
    if (view.isStopped()) {
      view.report(target, 'skipped', STOPPED)
      continue
    }
    await view.begin([target])
    const { storeId, orderNo } = target.group.representative
    // The main process reads one order at a time.
    const sheet = await answerOr('주문정보 조회 실패', kovela.orders.getSheet(storeId, orderNo))
    if (sheet.ok) rows.push({ target, cells: sheetCells(sheet.data) })
    else view.report(target, 'failed', sheet.error.message)
  }
  if (rows.length === 0) return
  const table = rows.map(({ cells }) => cells)
  const copied = await answerOr('클립보드 복사 실패', kovela.app.copyTable(table))
  await inSlices(rows, ({ target }) => {
    if (copied.ok) view.report(target, 'done', '엑셀용 복사됨')
    else view.report(target, 'failed', copied.error.message)
  })
}

async function answerOr<Data>(message: string, answer: Promise<IpcResult<Data>>): Promise<IpcResult<Data>> {
  try {
    return await answer
  } catch {
    return { ok: false, error: { code: 'INTERNAL', message } }
  }
}

const BUSY_MS = 3 * SECOND
const BUSY_TRIES = 40

/** While automatic ordering buys something, nothing else is bought. All orders would fail within a second. */
async function unlessBusy<Data>(view: BulkView, buy: () => Promise<IpcResult<Data>>) {
  let answer = await buy()
  for (let tries = 1; tries < BUSY_TRIES && !answer.ok && answer.error.code === 'OC_BUSY'; tries += 1) {
    await new Promise((resolve) => setTimeout(resolve, BUSY_MS))
    if (view.isStopped()) break
    answer = await buy()
  }
  return answer
}

/** Buys the orders from the supplier, one after another. `cautions` has what the previews said against an order. */
export const buyAll =
  (cautions: ReadonlyMap<BulkTarget, string>): BulkRun =>
  async (targets, view) => {
    let stopped: string | undefined
    const silent = new SilentStores()
    for (const target of targets) {
      const { storeId, orderNo } = target.group.representative
      const caution = cautions.get(target) ?? '미리보기 확인 필요'
      if (view.isStopped()) stopped ??= STOPPED
      const reason = stopped ?? (caution || (silent.has(storeId) ? NOT_ASKED : ''))
      if (reason !== '') {
        view.report(target, 'skipped', reason)
        continue
      }
      await view.begin([target])
      try {
        // Never two purchases at once.
        const answer = await unlessBusy(view, () =>
          kovela.actions.placeOwnerclanOrder(storeId, orderNo, numbersOf(target.lines), {
            confirmDuplicate: false,
          }),
        )
        silent.heard(storeId, answer)
        if (answer.ok) {
          view.report(target, 'done', `OC 주문 ${answer.data.purchaseIds.join(', ')}`)
          continue
        }
        const { code, message } = answer.error
        view.report(target, code === 'OC_UNCERTAIN' ? 'uncertain' : 'failed', message)
        if (code === 'OC_INSUFFICIENT_BALANCE') stopped = '충전금 부족으로 중단'
      } catch {
        view.report(target, 'uncertain', LOST_PURCHASE)
      }
    }
  }
