import { recordOf } from '../../base/checks'
import { ST11_EXCEL_PERIOD_CODE, type St11BulkFix } from './bulk-row'
import { type Fields, itemsOf, numberOf, ProductDraft, type St11ProductDetail } from './detail'
import { sameSt11Discount } from './discount'

/** Gives a product that was registered with a file what the form could not take. Returns what to save. */
export function applySt11BulkFix(detail: St11ProductDetail, fix: St11BulkFix): St11ProductDetail {
  const { body } = new ProductDraft(detail)
  const { productName, option, stockQuantity, sellPrice, sellerDiscount } = fix
  const { sendCloseTemplateNo, sendAddressSeq, returnAddressSeq } = fix
  const part = (name: string, more: object): Fields => ({ ...recordOf(body[name]), ...more })
  return {
    ...body,
    productName,
    option,
    stockQuantity,
    sellPrice,
    sellerDiscount,
    detailContent: part('detailContent', { ...fix.detail, detailTypeCode: '13' }),
    selling: part('selling', { periodCode: '3y', endDate: '' }),
    delivery: part('delivery', { sendCloseTemplateNo, sendAddressSeq, returnAddressSeq }),
    groupMsBidAmount: 0,
    groupPBidAmount: 0,
  }
}

/** Whether a product shows what was saved. The office tidies names and pages, so they are not compared. */
export function st11BulkFixApplied(saved: St11ProductDetail, fix: St11BulkFix): boolean {
  const delivery = recordOf(saved.delivery)
  const codes = new Set(itemsOf(saved).map(({ sellerStockCode }) => sellerStockCode))
  const wanted = fix.option?.combination.items ?? []
  return (
    recordOf(saved.selling).periodCode !== ST11_EXCEL_PERIOD_CODE &&
    numberOf(delivery.sendCloseTemplateNo) === fix.sendCloseTemplateNo &&
    numberOf(delivery.sendAddressSeq) === fix.sendAddressSeq &&
    numberOf(delivery.returnAddressSeq) === fix.returnAddressSeq &&
    sameSt11Discount(saved.sellerDiscount, fix.sellerDiscount) &&
    numberOf(saved.stockQuantity) === fix.stockQuantity &&
    itemsOf(saved).length === wanted.length &&
    codes.size === wanted.length &&
    wanted.every(({ sellerStockCode }) => codes.has(sellerStockCode))
  )
}
