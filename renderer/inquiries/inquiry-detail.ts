import type { Inquiry } from '../../shared/inquiries/inquiry-record'
import { askedLabel, inquiryKind, inquiryState } from '../../shared/inquiries/inquiry-texts'
import { parcelOf, relatedLines } from '../../shared/inquiries/related-orders'
import type { OrderLine } from '../../shared/orders/order-line'
import { lineFlags } from '../../shared/orders/workboard'
import { button, element } from '../ui/elements'
import { orderDate } from '../ui/formats'
import { repaint, tag } from '../ui/repaint'
import { stateBadge } from './inquiry-table'

interface DetailState {
  inquiry: Inquiry | undefined
  answered: boolean
  orders: readonly OrderLine[]
  /** It has left the list while the seller was writing the answer. */
  gone: boolean
  /** The question as it was when the seller began the answer. */
  before: string | undefined
}

/** One question with all that helps to answer it. */
export function inquiryDetail(openOrder: (storeId: string, orderNo: string) => void) {
  const content = element('div', undefined, 'inquiry-content scroll')
  let drawn = ''
  let drawnKey: string | undefined
  return {
    element: content,
    update({ inquiry, answered, orders, gone, before }: DetailState) {
      const lines = inquiry === undefined ? [] : relatedLines(inquiry, orders)
      const state = inquiry && inquiryState(inquiry, answered)
      // Redrawing what has not changed would take a marked text away.
      const signature = JSON.stringify([{ ...inquiry, waitingMs: 0 }, state, answered, gone, before, lines])
      if (signature === drawn) return
      drawn = signature
      const isOther = inquiry?.key !== drawnKey
      drawnKey = inquiry?.key
      repaint(content, () => {
        // The list says why there is nothing.
        if (inquiry === undefined) content.replaceChildren()
        else {
          const context = element('div', undefined, 'context')
          context.append(product(inquiry))
          if (inquiry.orderNo) context.append(orderInfo(inquiry, inquiry.orderNo, lines, openOrder))
          content.replaceChildren(
            heading(inquiry, answered),
            ...alerts(inquiry, gone, before),
            ...question(inquiry, answered, before),
            context,
          )
        }
      })
      if (isOther) content.scrollTop = 0
    },
  }
}

function heading(inquiry: Inquiry, answered: boolean) {
  const { storeTitle, askedAt, secret, title, productName } = inquiry
  const head = element('header')
  const line = element('p')
  const source = [inquiryKind(inquiry), storeTitle, askedLabel(askedAt)].filter(Boolean).join(' · ')
  line.append(element('span', source, 'muted'))
  if (secret) line.append(element('span', '비밀 문의', 'chip'))
  line.append(stateBadge(inquiry, answered, ' 대기'))
  head.append(line, element('h2', title || productName || '문의 내용'))
  return head
}

function alerts(inquiry: Inquiry, gone: boolean, before = inquiry.question) {
  const { uncertain, retryAllowed, seenAt } = inquiry
  const texts = []
  if (seenAt !== undefined) {
    texts.push(`${orderDate(seenAt)}에 읽은 문의입니다. 지금은 스토어를 읽지 못해 답변할 수 없습니다.`)
  }
  if (gone) texts.push('이 문의는 이제 목록에 없습니다 — 작성하던 답변은 그대로 두었습니다.')
  if (before !== inquiry.question)
    texts.push('답변을 작성하는 동안 고객이 문의 내용을 추가하거나 바꿨습니다.')
  if (uncertain) {
    texts.push(
      retryAllowed
        ? '확인 필요 — 다시 수집해도 미답변입니다. 센터 확인 후 재등록 여부를 선택하세요.'
        : '확인 필요 — 센터에서 답변 등록 여부를 확인하고 다시 수집하세요.',
    )
  }
  return texts.map((text) => {
    const made = element('p', text, 'alert warning')
    made.role = 'alert'
    return made
  })
}

const secureAddress = (address = ''): string | undefined =>
  URL.canParse(address) && new URL(address).protocol === 'https:' ? address : undefined

function group(label: string, className: string, ...parts: HTMLElement[]) {
  const section = element('section', undefined, className)
  section.append(element('h3', label), ...parts)
  return section
}

function product({ productName, productOption, productUrl, imageUrl }: Inquiry) {
  const about = element('div', undefined, 'about')
  about.append(element('p', productName || '상품 정보 없음'))
  if (productOption) about.append(element('p', productOption, 'muted small-text'))
  const page = secureAddress(productUrl)
  if (page !== undefined) {
    const link = tag(element('a', '상품 페이지 열기 ↗'), 'product page')
    link.href = page
    link.target = '_blank'
    link.rel = 'noopener noreferrer'
    about.append(link)
  }
  const image = secureAddress(imageUrl)
  return group('관련 상품', 'related', ...(image === undefined ? [] : [productThumb(image)]), about)
}

function productThumb(address: string) {
  const box = element('div', undefined, 'thumb')
  const image = element('img')
  image.loading = 'lazy'
  image.referrerPolicy = 'no-referrer'
  image.alt = ''
  image.addEventListener('error', () => image.remove())
  image.src = address
  box.append(image)
  return box
}

function orderInfo(
  { storeId }: Inquiry,
  orderNo: string,
  lines: readonly OrderLine[],
  openOrder: (storeId: string, orderNo: string) => void,
) {
  const about = element('div', undefined, 'about')
  if (lines.length === 0) {
    about.append(element('p', '수집된 주문에 정보가 없습니다 (주문 수집 범위: 최근 30일).', 'muted'))
    return group('주문 정보', 'related', about)
  }
  for (const line of lines) {
    const { courier, number } = parcelOf(line)
    about.append(
      element('p', `${line.productName} · ${line.category}`),
      element('p', stepsOf(line), 'muted small-text'),
      element('p', `택배사: ${courier || '—'} · 송장번호: ${number || '—'}`, 'muted small-text digits'),
    )
  }
  const open = tag(
    button('주문 보기', () => openOrder(storeId, orderNo)),
    'related order',
  )
  open.className = 'in-row'
  return group('주문 정보', 'related', about, open)
}

function stepsOf(line: OrderLine) {
  const { ownerclan, invoiceNo } = line
  // Of orders that were sent, only SmartStore still tells when they were confirmed.
  const { marketConfirmed, supplierOrdered } = lineFlags(line)
  const supplier = supplierOrdered ? '발주 완료' : ownerclan?.state === 'not-ordered' ? '미발주' : '확인 필요'
  const invoice = invoiceNo ? '등록 완료' : parcelOf(line).number ? '등록 대기' : '없음'
  return `마켓 발주확인 ${marketConfirmed ? '완료' : '미확인'} · OC ${supplier} · 송장 ${invoice}`
}

function question({ writer, question: text, answer }: Inquiry, answered: boolean, before = text) {
  const words = element('p', text, 'text')
  if (text !== before && text.startsWith(before)) {
    words.replaceChildren(before, element('mark', text.slice(before.length)))
  }
  const asked = group('고객 문의', 'letter', words)
  if (writer) asked.querySelector('h3')?.after(element('p', `작성자 ${writer}`, 'muted small-text'))
  if (!answered) return [asked]
  return [
    asked,
    group('등록된 답변', 'letter', element('p', answer || '답변 내용이 제공되지 않았습니다.', 'text')),
  ]
}
