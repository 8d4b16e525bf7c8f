import type { OwnerclanOrderPreview } from '../../../shared/ownerclan/order-results'
import { element } from '../../ui/elements'
import { money } from '../../ui/formats'

/** What a purchase would cost and leave, set like a bill. */
export function previewBlocks(preview: OwnerclanOrderPreview): HTMLElement[] {
  const { itemAmounts, shippingAmount, cost, settlement, margin, marginRate } = preview
  const bill = element('dl', undefined, 'bill digits')
  const row = (label: string, amount?: number, tone = '', after = '') => {
    const line = element('div', undefined, tone)
    line.append(element('dt', label), element('dd', money(amount)))
    if (after) line.append(element('dd', `(${after})`, 'rate'))
    bill.append(line)
  }
  row(
    '상품 원가',
    itemAmounts.reduce((sum, { amount }) => sum + amount, 0),
  )
  row('배송비', shippingAmount)
  row('합계', cost, 'strong total')
  row('정산예정', settlement)
  row('마진', margin, 'strong', marginRate === undefined ? '' : `${marginRate.toFixed(1)}%`)
  const options = element('div', undefined, 'muted')
  options.append(...preview.resolvedOptions.map(({ text }) => element('p', `OC 옵션: ${text}`)))
  const both = element('div', undefined, 'bill-and-options')
  both.append(bill, options)
  return [
    both,
    ...(preview.belowMinMargin ? [caution('스토어 최소 마진율보다 낮습니다.')] : []),
    ...(preview.extraShippingFeeExists ? [caution('도서산간 등 추가 배송비가 발생할 수 있습니다.')] : []),
  ]
}

const caution = (text: string) => element('p', text, 'alert warning')

/** Says in the seller's words why an order cannot be bought. */
export function previewFailure({ code, message }: { code: string; message: string }): string {
  if (code === 'OC_OPTION_MISMATCH' || message.includes('옵션 매칭')) {
    const options = offeredOptions(message)
    return `오너클랜에 이 옵션이 없습니다${options && ` (오너클랜 옵션: ${options})`}`
  }
  return code === 'OC_STOCK' || message.includes('품절') ? '오너클랜 품절' : message
}

const OFFERED = 'OC 후보:'

/** The message ends with the options that there are: "색상: 빨강 / 사이즈: L | 색상: 파랑 / 사이즈: M". */
function offeredOptions(message: string) {
  const start = message.indexOf(OFFERED)
  if (start < 0) return ''
  const valueOf = (attribute: string) => attribute.slice(attribute.indexOf(':') + 1).trim()
  return message
    .slice(start + OFFERED.length)
    .split('|')
    .map((option) => option.split('/').map(valueOf).join(' / '))
    .filter(Boolean)
    .join(' · ')
}
