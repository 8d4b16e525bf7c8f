import { linesOf } from './actions/eligible-lines'
import { isCancelledOrder, PARTLY_CANCELLED } from './order-category'
import type { OrderLine, OrderSheet } from './order-line'

const CENTERS = {
  toss: { market: '토스쇼핑', center: '토스쇼핑 파트너스' },
  st11: { market: '11번가', center: '11번가 셀러오피스' },
}

/** Why nothing can be sent to this receiver. Toss and 11st hide receivers at times; SmartStore never does. */
export function sheetBlockedReason(
  sheet: OrderSheet,
  marketplaceType = sheet.marketplaceType,
): string | undefined {
  if (marketplaceType === undefined) return undefined
  const { market, center } = CENTERS[marketplaceType]
  const needed = [
    sheet.receiverName,
    sheet.receiverTelNo1,
    sheet.receiverZipCode,
    sheet.receiverDisplayBaseAddress,
  ]
  const others = [sheet.receiverTelNo2, sheet.receiverIntegratedAddress, sheet.receiverDisplayDetailAddress]
  if ([...needed, ...others].some((text) => /[*＊]/.test(text))) {
    return `${market} 수취인 정보가 마스킹되어 발주할 수 없습니다. ${center}에서 개인정보를 확인하고 수동 처리하세요.`
  }
  return needed.some((text) => text.trim() === '')
    ? `${market} 배송지 정보가 누락되어 발주할 수 없습니다. ${center}에서 확인하고 수동 처리하세요.`
    : undefined
}

/** SmartStore lists a gift when it is paid. Its receiver enters the address days later. */
export const awaitsAddress = ({ marketplaceType, receiverDisplayBaseAddress }: OrderSheet): boolean =>
  marketplaceType === undefined && receiverDisplayBaseAddress.trim() === ''

/** The sheet for who buys and packs the order by hand: without what its buyer cancels, unless that is all. */
export function sheetToSend(sheet: OrderSheet, lines: readonly OrderLine[]): OrderSheet {
  const known = linesOf(lines, sheet.storeId)
  const products = sheet.products.flatMap((product) => {
    const line = known.get(product.productOrderNo)
    if (line?.section === 'claim') return []
    if (line === undefined || !isCancelledOrder(line)) return product
    return { ...product, option: [product.option, PARTLY_CANCELLED].filter(Boolean).join(' · ') }
  })
  return products.length > 0 ? { ...sheet, products } : sheet
}
