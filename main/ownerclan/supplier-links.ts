/*
 * Keeps two kinds of records, each in its own file: lines that were ordered elsewhere, and
 * supplier purchases that belong to an order. `mark` and `unmark` work out a new list of marks and
 * hand it to `#setManual`. `link` writes the order number into the purchases' notes and records
 * those that were confirmed. A change is saved to the file first and taken into memory after that,
 * so a failed save leaves the lookups as they were. The lookups answer from memory alone.
 */
import { withParticle } from '../../shared/base/particles'
import { areTexts, isRecord } from '../../shared/base/checks'
import { DAY } from '../../shared/base/time'
import type { OrderLine, OrderPart, OrderSheet } from '../../shared/orders/order-line'
import { lineKey, orderKey } from '../../shared/orders/order-view'
import { recipientCandidates } from '../../shared/ownerclan/match'
import { OwnerclanOrderError, type OwnerclanErrorCode } from '../../shared/ownerclan/order-error'
import type { OwnerclanLinkResult } from '../../shared/ownerclan/order-results'
import { PurchaseIndex } from '../../shared/ownerclan/purchase-index'
import { purchaseIdOf } from '../../shared/ownerclan/purchases'
import type { Store } from '../../shared/stores/store-record'
import type { Clock } from '../base/clock'
import { messageOf } from '../base/errors'
import { readState, writeState } from '../base/state-file'
import type { OwnerclanClient } from './client'
import type { SupplierMarks } from './services'

/**
 * Also checked when the file is read. With a lower limit, files with longer memos would count as
 * damaged and the constructor would throw.
 */
const MEMO_LENGTH = 200
/**
 * This and the next text are thrown inside the loop of `#link` and reach the seller as the reason
 * for a single purchase.
 */
const CHANGED = '연결 조건이 바뀌었습니다(메모가 채워졌거나 취소됨). 목록을 새로 불러오세요.'
const NOT_SEEN = '연결 요청 후 메모 반영을 확인하지 못했습니다. 잠시 후 주문 목록에서 확인하세요.'

/** Lines that the seller has ordered elsewhere. */
interface ManualOrder extends OrderPart {
  memo: string
  at: number
}

/** Purchases that the seller has linked to an order. */
interface LinkedOrder {
  storeId: string
  orderNo: string
  purchaseIds: string[]
  at: number
}

interface SupplierLinksDeps {
  clock: Pick<Clock, 'now'>
  /** `supplier-manual.json` and `supplier-links.json` in the data folder. */
  manualFile: string
  linksFile: string
  client: Pick<OwnerclanClient, 'getToken' | 'findOrders' | 'updateOrderNotes'>
  getStore: (storeId: string) => Promise<Store | undefined>
  /** Throws when the order's receiver is not known. */
  getSheet: (storeId: string, orderNo: string) => Pick<OrderSheet, 'receiverName' | 'receiverTelNo1'>
  /** The lines on the board. */
  getLines: () => readonly OrderLine[]
  /** Collects the store again soon. */
  refresh: (storeId: string) => void
  /** Shows the change on the board. */
  publish: () => void
}

/**
 * Only makes the error, and the caller has to throw it.
 */
const refused = (code: OwnerclanErrorCode, message: string) => new OwnerclanOrderError(code, message)

/** What the seller says about purchases that were not made here. */
export class SupplierLinks implements SupplierMarks {
  /**
   * The list as it is saved. `#manualLines` is built from it, so the two must be replaced
   * together.
   */
  #manual: readonly ManualOrder[]
  /** By line. Marks gather for years, and every line of the board is looked up here again and again. */
  #manualLines: ReadonlyMap<string, ManualOrder>
  /** By order. */
  #linked: ReadonlyMap<string, LinkedOrder>
  /**
   * Orders with a link under way, by `orderKey`.
   */
  readonly #linking = new Set<string>()

  /** Throws when a file cannot be read. It stays as it is, for a person to repair. */
  constructor(private readonly deps: SupplierLinksDeps) {
    // Picks the known fields, so anything else in the file is gone after the next save.
    this.#manual = recordsIn(deps.manualFile, '직접 발주 기록', isManualOrder).map(
      ({ storeId, orderNo, productOrderNos, memo, at }) => ({ storeId, orderNo, productOrderNos, memo, at }),
    )
    this.#manualLines = byLine(this.#manual)
    this.#linked = new Map(
      recordsIn(deps.linksFile, '오너클랜 연결 확정 기록', isLinkedOrder).map(
        ({ storeId, orderNo, purchaseIds, at }) => [
          orderKey({ storeId, orderNo }),
          { storeId, orderNo, purchaseIds, at },
        ],
      ),
    )
  }

  hasManual(storeId: string, productOrderNos: readonly string[]): boolean {
    // One marked line is enough.
    return productOrderNos.some((productOrderNo) =>
      this.#manualLines.has(lineKey({ storeId, productOrderNo })),
    )
  }

  hasLink(storeId: string, orderNo: string): boolean {
    return this.linkedTo({ storeId, orderNo }) !== undefined
  }

  /** The purchases that the seller has linked to the order. */
  linkedTo(order: Pick<OrderLine, 'storeId' | 'orderNo'>): readonly string[] | undefined {
    return this.#linked.get(orderKey(order))?.purchaseIds
  }

  manualOf(line: OrderLine): OrderLine['supplierManual'] {
    const record = this.#manualLines.get(lineKey(line))
    // A mark counts only for the order it was made for, even if the line number is the same.
    return record?.orderNo === line.orderNo ? { memo: record.memo, at: record.at } : undefined
  }

  /** Says that the lines were ordered elsewhere. They are never bought from the supplier then. */
  mark(storeId: string, productOrderNos: readonly string[], memo = '') {
    const isTwice = new Set(productOrderNos).size < productOrderNos.length
    if (productOrderNos.length === 0 || isTwice || memo.length > MEMO_LENGTH) {
      throw refused('SUPPLIER_INPUT', '상품주문과 200자 이내 메모를 확인하세요.')
    }
    const shown = this.deps.getLines()
    const orders = new Map<string, string[]>()
    for (const number of productOrderNos) {
      const line = shown.find((one) => one.storeId === storeId && one.productOrderNo === number)
      if (line === undefined || !isOpen(line) || line.ownerclan?.state === 'ordered') {
        const message = '발주가 필요한 진행 중 상품주문만 직접 발주로 표시할 수 있습니다.'
        throw refused('SUPPLIER_INPUT', message)
      }
      // Groups the lines by order: '11' and '12' of order '1' and '21' of order '2' become two
      // records.
      orders.set(line.orderNo, [...(orders.get(line.orderNo) ?? []), number])
    }
    const at = this.deps.clock.now()
    const marked = [...orders].map(([orderNo, numbers]) => ({
      storeId,
      orderNo,
      productOrderNos: numbers,
      memo: memo.trim(),
      at,
    }))
    // Older marks of these lines are taken out first, so that a line marked anew has just its
    // latest memo.
    this.#setManual([...this.#manualWithout(storeId, productOrderNos), ...marked])
  }

  /**
   * Numbers without a mark are passed over, but the file is still saved and the board told.
   */
  unmark(storeId: string, productOrderNos: readonly string[]) {
    if (productOrderNos.length === 0) throw refused('SUPPLIER_INPUT', '상품주문을 확인하세요.')
    this.#setManual(this.#manualWithout(storeId, productOrderNos))
  }

  /**
   * Links existing purchases to an order, by writing its number into their notes. What the supplier answers proves
   * nothing, so its list is read before and after each of them.
   */
  async link(storeId: string, orderNo: string, purchaseIds: readonly string[]): Promise<OwnerclanLinkResult> {
    const key = orderKey({ storeId, orderNo })
    if (this.#linking.has(key)) throw refused('OC_BUSY', '이 주문의 연결이 진행 중입니다.')
    // Taken before the first `await`, so a second call for this order is sure to see it. Other
    // orders can be linked meanwhile.
    this.#linking.add(key)
    try {
      return await this.#link(storeId, orderNo, purchaseIds)
    } finally {
      this.#linking.delete(key)
    }
  }

  async #link(
    storeId: string,
    orderNo: string,
    purchaseIds: readonly string[],
  ): Promise<OwnerclanLinkResult> {
    const isTwice = new Set(purchaseIds).size < purchaseIds.length
    if (purchaseIds.length === 0 || isTwice || purchaseIds.some((id) => id.trim() === '')) {
      throw refused('OC_INPUT', '연결할 오너클랜 주문을 선택하세요.')
    }
    const { client, clock, getStore, getSheet, getLines, refresh } = this.deps
    // An unknown store ends up with the same refusal as one without a login.
    const { ownerclanUserName, ownerclanPassword } = (await getStore(storeId)) ?? {}
    if (!ownerclanUserName || !ownerclanPassword) {
      throw refused('OC_CREDENTIAL', '스토어 설정에 오너클랜 접속정보를 입력하세요.')
    }
    // The lines are fixed here for the whole run. The later reads look for candidates for these
    // same lines.
    const lines = getLines().filter(
      (line) => line.storeId === storeId && line.orderNo === orderNo && isOpen(line),
    )
    const numbers = lines.map(({ productOrderNo }) => productOrderNo)
    // One marked line among them blocks the link for the whole order.
    if (lines.length === 0 || this.hasManual(storeId, numbers)) {
      throw refused('OC_INPUT', '진행 중 주문을 확인하고 직접 발주 표시가 있으면 취소하세요.')
    }
    const { receiverName, receiverTelNo1 } = getSheet(storeId, orderNo)
    const token = await client.getToken(ownerclanUserName, ownerclanPassword)

    // Reads the supplier's list afresh and returns the notes of all purchases, along with the
    // candidates for this order and the note each had at that moment.
    const read = async () => {
      const now = clock.now()
      // A day ahead: this computer's clock may be behind.
      const { orders, truncated } = await client.findOrders(token, now - 14 * DAY, now + DAY)
      const index = new PurchaseIndex(orders, getLines())
      const found = new Set(
        lines
          .flatMap((line) => recipientCandidates({ ...line, receiverName, receiverTelNo1 }, index))
          .map(({ purchaseId }) => purchaseId),
      )
      // Purchases without an id share the empty key. No request can hit it, because blank ids were
      // refused above.
      const notes = new Map(orders.map((purchase) => [purchaseIdOf(purchase) ?? '', purchase.note ?? '']))
      const candidates = new Map([...found].map((id) => [id, notes.get(id)]))
      return { notes, truncated, candidates }
    }
    // This first read settles the request as a whole: if a chosen purchase does not qualify,
    // nothing is written. After this, failures concern single purchases and the others go on.
    const { truncated, candidates } = await read()
    if (truncated) throw refused('OC_REVIEW', '오너클랜 조회가 불완전하여 연결할 수 없습니다.')
    const gone = purchaseIds.filter((id) => !candidates.has(id)).join(', ')
    if (gone !== '') {
      const message = `선택한 OC 주문 ${withParticle(gone, '은/는')} 수취인·주문시각·상태·빈 메모 조건을 더 이상 만족하지 않습니다. 아무 주문도 변경하지 않았습니다.`
      throw refused('OC_LINK_INVALID', message)
    }

    const result: OwnerclanLinkResult = { linked: [], failed: [] }
    // One after another, because each purchase is judged by a list that was read just before its
    // own update.
    for (const purchaseId of purchaseIds) {
      try {
        const before = await read()
        // The note must still be the one from the first read. If an empty note has become '남의 메모'
        // in between, this purchase is left alone.
        const old = before.candidates.get(purchaseId)
        if (before.truncated || old === undefined || old !== candidates.get(purchaseId))
          throw new Error(CHANGED)
        // What the seller has noted there stays.
        const note = `${old} ${orderNo}`.trim()
        await client.updateOrderNotes(token, purchaseId, { note })
        const { notes } = await read()
        // The update is believed only when the whole note shows up in the list. Until then nothing
        // is recorded as linked.
        if (notes.get(purchaseId) !== note) throw new Error(NOT_SEEN)
        this.#remember(storeId, orderNo, purchaseId)
        result.linked.push(purchaseId)
      } catch (error) {
        const reason = messageOf(error, '연결을 확인하지 못했습니다. OC 주문의 상태·메모를 확인하세요.')
        result.failed.push({ purchaseId, reason })
      }
    }
    // Called once at the end, even when all of them failed, since a note may have been changed
    // without being seen.
    refresh(storeId)
    return result
  }

  #remember(storeId: string, orderNo: string, purchaseId: string) {
    // Adds to what was linked before. The set keeps a purchase from being listed twice.
    const purchaseIds = [...new Set([...(this.linkedTo({ storeId, orderNo }) ?? []), purchaseId])]
    const record = { storeId, orderNo, purchaseIds, at: this.deps.clock.now() }
    // Works on a copy, so that `#linked` stays as it was when `save` throws.
    const linked = new Map(this.#linked).set(orderKey(record), record)
    save(this.deps.linksFile, [...linked.values()])
    this.#linked = linked
  }

  /**
   * Returns a new list and leaves the old records untouched, as the save may still fail. A record
   * that loses its last line disappears, while those of other stores pass unchanged.
   */
  #manualWithout(storeId: string, gone: readonly string[]): ManualOrder[] {
    return this.#manual.flatMap((record) => {
      if (record.storeId !== storeId) return [record]
      const productOrderNos = record.productOrderNos.filter((number) => !gone.includes(number))
      return productOrderNos.length > 0 ? [{ ...record, productOrderNos }] : []
    })
  }

  #setManual(manual: ManualOrder[]) {
    // Must come first. If it throws, neither the memory nor the board changes.
    save(this.deps.manualFile, manual)
    this.#manual = manual
    this.#manualLines = byLine(manual)
    this.deps.publish()
  }
}

/**
 * A record with two lines gives two entries that point to the same object. If a line is in two
 * records, the later one wins.
 */
const byLine = (manual: readonly ManualOrder[]): Map<string, ManualOrder> =>
  new Map(
    manual.flatMap((record) =>
      record.productOrderNos.map((productOrderNo) => [
        lineKey({ storeId: record.storeId, productOrderNo }),
        record,
      ]),
    ),
  )

/**
 * Paid and without a claim. Both marking and linking demand this of a line.
 */
const isOpen = ({ productOrderStatus, section }: OrderLine) =>
  productOrderStatus === 'PAYED' && section !== 'claim'

/**
 * Gives a failed write a code and a message of its own and keeps the original error as the cause.
 */
function save(file: string, records: readonly object[]) {
  try {
    writeState(file, records, { flush: true, flushFolder: true })
  } catch (error) {
    throw new OwnerclanOrderError('SUPPLIER_RECORD', '발주·연결 기록을 저장하지 못했습니다.', {
      cause: error,
    })
  }
}

/**
 * A file that does not exist yet means no records. One that cannot be read must throw, because an
 * empty list in its place would overwrite the old records at the next save.
 */
function recordsIn<Kept>(file: string, name: string, isKept: (row: unknown) => row is Kept): Kept[] {
  const reading = readState(file, (json) => {
    // A single bad row condemns the whole file, so no record is dropped silently.
    if (!Array.isArray(json) || !json.every(isKept)) throw new Error('not our records')
    return json
  })
  if (reading.state === 'read') return reading.content
  if (reading.state === 'absent') return []
  throw new OwnerclanOrderError(
    'SUPPLIER_RECORD',
    `${name}을 읽지 못했습니다. 코벨라를 다시 시작하고, 계속되면 오류 신고를 보내세요.`,
    {
      cause: reading.error,
    },
  )
}

/**
 * The fields that both kinds of records share. Each of the two checks below adds its own.
 */
const isOfOrder = (row: unknown): row is Record<string, unknown> =>
  isRecord(row) &&
  typeof row.storeId === 'string' &&
  typeof row.orderNo === 'string' &&
  typeof row.at === 'number'

/**
 * Trimming only shortens a memo, so whatever `mark` accepted passes the length check here.
 */
const isManualOrder = (row: unknown): row is ManualOrder =>
  isOfOrder(row) &&
  areTexts(row.productOrderNos) &&
  typeof row.memo === 'string' &&
  row.memo.length <= MEMO_LENGTH

const isLinkedOrder = (row: unknown): row is LinkedOrder => isOfOrder(row) && areTexts(row.purchaseIds)
