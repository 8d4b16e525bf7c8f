/*
 * Builds links from the app to pages of the public usage guide. Both exported functions start from
 * the same bare anchor, which fixes address, target and rel, and then add their own class, label
 * and content. The keys of `documents` serve twice: as the permitted ids and as the last part of
 * the address, so renaming one changes where its links lead.
 */
import { element } from './elements'
import { icon, type IconId } from './icons'

/** The base address of the public usage guide. */
declare const GUIDE_BASE: string

const documents = {
  'quick-start': '빠른 시작',
  'product-register': '상품 등록',
  'order-auto': '주문 자동 처리',
  'order-manual': '주문 처리(수동)',
  mcp: 'AI 연결',
} as const

export type GuideDoc = keyof typeof documents

/**
 * For 'mcp' this gives the base followed by `/mcp`, so the base must not end in a slash.
 */
const guideUrl = (doc: GuideDoc): string => `${GUIDE_BASE}/${doc}`

/** Opens in the seller's own browser. */
function outsideLink(doc: GuideDoc) {
  const link = element('a')
  link.href = guideUrl(doc)
  link.target = '_blank'
  link.rel = 'noopener noreferrer'
  return link
}

function decoration(text: string, className: string) {
  const made = element('span', text, className)
  made.ariaHidden = 'true'
  return made
}

export function guideLink(doc: GuideDoc, label = '사용법'): HTMLAnchorElement {
  const link = outsideLink(doc)
  link.className = 'guide-link'
  // The aria-label replaces the visible text for screen readers, so a custom `label` is seen but
  // not announced.
  link.title = link.ariaLabel = `${documents[doc]} 사용법 — 브라우저에서 열립니다`
  link.append(decoration('?', 'question'), element('span', label), decoration('↗', 'arrow'))
  return link
}

/** Stands in the side menu like its entries. */
export function guideNavLink(doc: GuideDoc, label: string, iconId: IconId): HTMLAnchorElement {
  const link = outsideLink(doc)
  link.className = 'nav-item'
  link.title = label
  link.ariaLabel = `${label} — 브라우저에서 열립니다`
  link.append(icon(iconId), element('span', label, 'nav-label'), decoration('↗', 'arrow'))
  return link
}
