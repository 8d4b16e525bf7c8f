import type { ConfirmResult, LineReason } from '../../../shared/orders/actions/action-results'
import { dispatchAfterConfirmation, type DispatchRow } from '../../../shared/orders/actions/dispatch'
import { eligibleLines, linesOf } from '../../../shared/orders/actions/eligible-lines'
import { marketActions } from '../../../shared/orders/actions/market-actions'
import type { OrderCenter, OrderDesk, SendingResult } from './order-center'
import { numbersOf, type OrderSending, type OrderSendingDeps } from './order-sending'
import { forLater } from './sending-lines'

const { isDone, refusal } = marketActions.confirm

interface ConfirmationsDeps extends Pick<OrderSendingDeps, 'orders'> {
  center: Pick<OrderCenter, 'unconfirmed'>
  sending: OrderSending
}

interface Confirmation extends Omit<ConfirmResult, 'skipped'>, Pick<SendingResult, 'unanswered'> {
  open: LineReason[]
  changed: readonly string[]
  /** The request has left and was looked at, and nothing tells of a line that it has been confirmed. */
  isInVain: boolean
}

interface ConfirmedRows {
  /** Those that may get their tracking numbers. */
  rows: readonly DispatchRow[]
  failed: LineReason[]
  /** What the center has said against some of `rows`. */
  doubts: readonly LineReason[]
  /** Some had to be confirmed. */
  wasUnconfirmed: boolean
}

export const nothingToConfirm = (rows: readonly DispatchRow[]): ConfirmedRows => ({
  rows,
  failed: [],
  doubts: [],
  wasUnconfirmed: false,
})

/** Confirms orders. The centers answer for each line, but not always with what the store shows afterwards. */
export class Confirmations {
  constructor(private readonly deps: ConfirmationsDeps) {}

  async confirm(desk: OrderDesk, storeId: string, productOrderNos: readonly string[]): Promise<Confirmation> {
    const { orders, sending } = this.deps
    let hasLeft = false
    const {
      confirmed = [],
      open = [],
      failed,
      changed = [],
      unanswered,
      sent,
    } = await sending.send('confirm', storeId, productOrderNos, (beforeSending) =>
      desk.confirm(productOrderNos, (lines) => {
        beforeSending(lines)
        hasLeft = true
      }),
    )
    if (confirmed.length > 0) orders.publishConfirmedOrders(storeId, confirmed)
    const left = numbersOf(open)
    const answered = sent.filter((productOrderNo) => !left.includes(productOrderNo))
    sending.remember(storeId, unanswered ? [] : answered, unanswered ? answered : [])
    const isInVain = hasLeft && confirmed.length === 0 && failed.some(({ again }) => !again)
    return { confirmed, open, failed, changed, unanswered, isInVain }
  }

  /** Whether the store shows these lines as confirmed when it is read again. Never call it in the store's turn. */
  async seen(storeId: string, doubtful: readonly LineReason[]): Promise<Omit<ConfirmResult, 'skipped'>> {
    const { center, sending } = this.deps
    if (doubtful.length === 0) return { confirmed: [], failed: [] }
    await sending.readNow(storeId)
    const lines = linesOf(sending.lines, storeId)
    const isConfirmed = ({ productOrderNo }: LineReason) => {
      const line = lines.get(productOrderNo)
      return line !== undefined && isDone(line)
    }
    const confirmed = numbersOf(doubtful.filter(isConfirmed))
    const others = doubtful.filter((line) => !isConfirmed(line))
    // Their buyers may have cancelled them meanwhile. The center hardly says so.
    const { skipped } = eligibleLines(sending.lines, storeId, numbersOf(others), refusal)
    const over = skipped.filter(({ again }) => !again)
    const open = others.filter(({ productOrderNo }) => !numbersOf(over).includes(productOrderNo))
    sending.remember(storeId, [...confirmed, ...numbersOf(over)], numbersOf(open))
    return {
      confirmed,
      failed: [...over, ...open.map((line) => ({ ...line, reason: center.unconfirmed ?? line.reason }))],
    }
  }

  /**
   * Confirms those of the rows that are not, before they get their tracking numbers. A confirmation that fails costs only
   * its own lines their numbers, and for good only when the marketplace has refused it. Where somebody may have confirmed
   * a line elsewhere, the center decides that when it gets the number.
   */
  async confirmFirst(desk: OrderDesk, storeId: string, rows: readonly DispatchRow[]): Promise<ConfirmedRows> {
    const { sending } = this.deps
    const known = linesOf(sending.lines, storeId)
    const unconfirmed = numbersOf(rows).filter((number) => !known.get(number)?.placingOrderAt)
    if (unconfirmed.length === 0) return nothingToConfirm(rows)
    const lines = sending.lines.filter((line) => line.storeId === storeId)
    const lost = '발주확인 결과를 확인하지 못했습니다. 센터에서 확인하세요.'
    const confirmation: Confirmation = await this.confirm(desk, storeId, unconfirmed).catch(() => ({
      confirmed: [],
      open: [],
      failed: forLater(unconfirmed, lost),
      changed: [],
      isInVain: true,
    }))
    const { confirmed, open, changed, unanswered } = confirmation
    sending.remember(storeId, [], numbersOf(open))
    const waiting = (line: LineReason): LineReason => ({ ...line, again: true })
    const failed = unanswered ? confirmation.failed.map(waiting) : confirmation.failed
    const reasons = [...failed, ...open.map(waiting)]
    const ready = { confirmed: [...confirmed, ...changed], failed: reasons, skipped: [] }
    return {
      ...dispatchAfterConfirmation(rows, lines, ready),
      doubts: reasons.filter(({ productOrderNo }) => changed.includes(productOrderNo)),
      wasUnconfirmed: true,
    }
  }
}
