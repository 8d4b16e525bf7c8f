import { isRecord, textFrom } from '../base/checks'
import type { StoreSettingsView } from '../stores/store-record'
import type { CertificateInfo, PreparedProduct } from './prepared-product'

/* The detail page of a product, the same on all marketplaces. */

const FIELD_LABELS = {
  certificateType: '인증 유형',
  certificateIssuer: '인증 기관',
  certificateCode: '인증 번호',
  companyName: '인증 업체',
  certifiedDate: '인증 일자',
} as const satisfies Record<keyof CertificateInfo, string>

const entities: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
}
const escapeHtml = (text: string) => text.replaceAll(/[&<>"']/g, (character) => entities[character] ?? '')

// The marketplaces drop style sheets and classes.
const CARD =
  'max-width:860px;margin:24px auto;padding:20px 24px;border:1px solid #e5e8eb;border-radius:8px;' +
  'font-size:14px;line-height:1.6;color:#333d4b;text-align:left;box-sizing:border-box'
const TITLE = 'margin:0 0 12px;font-size:16px;font-weight:700;color:#191f28'
const TABLE = 'width:100%;border-collapse:collapse'
const LABEL =
  'width:110px;padding:4px 12px 4px 0;font-weight:400;color:#6b7684;text-align:left;vertical-align:top'
const VALUE = 'padding:4px 0;word-break:break-all'
const LINE = '<hr style="height:1px;margin:12px 0;border:0;background:#e5e8eb">'

function certificateTable(certificate: Record<string, unknown>): string {
  const rows = Object.entries(FIELD_LABELS).flatMap(([field, label]) => {
    const text = textFrom(certificate[field]) ?? ''
    if (text.trim() === '') return []
    return `<tr><th style="${LABEL}">${label}</th><td style="${VALUE}">${escapeHtml(text)}</td></tr>`
  })
  return rows.length > 0 ? `<table style="${TABLE}">${rows.join('')}</table>` : ''
}

function buildCertificationHtml(certificates: readonly unknown[], text: string): string {
  const known = certificates.filter(isRecord)
  const body =
    known.length > 0
      ? known.map(certificateTable).filter(Boolean).join(LINE)
      : text && `<p style="margin:0">인증정보 : ${escapeHtml(text)}</p>`
  return body && `<div style="${CARD}"><p style="${TITLE}">상품 인증정보</p>${body}</div>`
}

/** Adds a card with the product's certificates, or with `text` where no details are known. */
export function appendCertificationHtml(
  description = '',
  certificates: readonly CertificateInfo[] = [],
  text = '',
): string {
  const card = buildCertificationHtml(certificates, text.trim())
  return [description, card].filter(Boolean).join('\n')
}

type DetailStore = Pick<StoreSettingsView, 'detailHeaderHtml' | 'detailFooterHtml'>

/** The whole detail page of a product in this store, as its parts were written. */
export function writtenDetailHtml(
  {
    description,
    certificateInformation,
    certificationInfo,
  }: Pick<PreparedProduct, 'description' | 'certificateInformation' | 'certificationInfo'>,
  { detailHeaderHtml, detailFooterHtml }: DetailStore = {},
): string {
  // Some products were stored with an object where the text of a certificate belongs.
  const text = certificationInfo?.includes('[object Object]') ? undefined : certificationInfo
  const content = appendCertificationHtml(description, certificateInformation, text)
  return [detailHeaderHtml?.trim(), content, detailFooterHtml?.trim()].filter(Boolean).join('\n')
}

/**
 * The same for shops that show pictures from where they lie: over https, where browsers leave out those from insecure
 * addresses.
 */
export const productDetailHtml = (
  product: Parameters<typeof writtenDetailHtml>[0],
  store?: DetailStore,
): string => writtenDetailHtml(product, store).replaceAll(/(\bsrc\s*=\s*["']?)http:\/\//gi, '$1https://')
