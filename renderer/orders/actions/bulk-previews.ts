import type { IpcResult } from '../../../shared/bridge-contract'
import type { OwnerclanOrderPreview } from '../../../shared/ownerclan/order-results'
import { money } from '../../ui/formats'
import type { BulkTarget } from './bulk-targets'
import { NOT_ASKED, type SilentStores } from './silent-stores'

interface BulkPreview {
  /** Empty when the order can be bought without a look at it. */
  caution: string
  /** Cost and margin in a line. */
  text: string
}

/** Asks what buying this order would cost, and what speaks against doing so without a look. */
export async function previewOf({ group, lines }: BulkTarget, silent: SilentStores): Promise<BulkPreview> {
  const { storeId, orderNo } = group.representative
  if (silent.has(storeId)) return { caution: NOT_ASKED, text: `주문 ${orderNo} · 제외: ${NOT_ASKED}` }
  const numbers = lines.map(({ productOrderNo }) => productOrderNo)
  const answer = await kovela.actions.previewOwnerclanOrder(storeId, orderNo, numbers)
  silent.heard(storeId, answer)
  const { cost, margin } = answer.ok ? answer.data : {}
  const caution = answer.ok ? cautionOf(answer.data, group.actions.warnings) : messageOf(answer)
  const text = `주문 ${orderNo} · 합계 ${money(cost)} · 마진 ${money(margin)}`
  return { caution, text: caution === '' ? text : `${text} · 제외: ${caution}` }
}

const messageOf = (answer: IpcResult & { ok: false }) => answer.error.message || '미리보기 확인 필요'

const cautionOf = (preview: OwnerclanOrderPreview, warnings: readonly string[]) =>
  [
    ...preview.warnings.map(({ message }) => message),
    ...(warnings.includes('oc-review-needed') ? ['OC 매칭 직접 확인 필요'] : []),
    ...(preview.belowMinMargin ? ['최소 마진율 미달'] : []),
    ...(preview.extraShippingFeeExists ? ['추가 배송비 확인 필요'] : []),
  ].join(' / ')
