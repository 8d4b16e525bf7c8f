import type { KovelaUser } from '../../shared/account/user'
import { button, element } from '../ui/elements'
import { USER_MENU } from '../ui/hooks'
import { icon } from '../ui/icons'
import { logo } from './logo'

interface TopBarParts {
  user: KovelaUser
  /** Stands beside the title. */
  chip: HTMLElement
  menuToggle: HTMLButtonElement
  openOrders: () => void
  openInquiries: () => void
  openAccount: () => void
  signOut: () => void
  /** Missing while nothing would open. */
  reportError?: () => void
}

export function topBar(parts: TopBarParts) {
  const bar = element('header', undefined, 'top-bar')
  const brand = element('div', undefined, 'brand')
  const home = button('', parts.openOrders)
  home.className = 'quiet home'
  home.ariaLabel = '코벨라 — 주문관리로'
  home.append(logo(), element('span', '코벨라'))
  brand.append(home, parts.menuToggle)
  const title = element('h1', undefined, 'cut')
  const inquiries = inquiryChip(parts.openInquiries)
  const menu = userMenu(parts)
  const gap = element('span', undefined, 'gap')
  bar.append(brand, title, parts.chip, gap, inquiries.element)
  if (parts.reportError !== undefined) {
    const report = button('오류 신고', parts.reportError)
    report.className = 'quiet'
    report.title = '지금 화면의 문제를 신고합니다'
    bar.append(report)
  }
  bar.append(menu.element)
  return { element: bar, title, inquiries, showUser: menu.showUser }
}

/** Leads to the inquiries while there are any. Its parts stay, or a new count would swallow a click on the old one. */
export function inquiryChip(open: () => void) {
  const chip = button('', open)
  chip.className = 'quiet inquiry-chip'
  chip.hidden = true
  const number = element('strong')
  chip.append('문의 ', number)
  return {
    element: chip,
    show(count: number) {
      number.textContent = String(count)
      chip.hidden = count === 0
    },
  }
}

function userMenu({ user, openAccount, signOut }: TopBarParts) {
  const entries = element('div', undefined, 'user-entries')
  entries.id = 'user-entries'
  entries.popover = 'auto'
  const entry = (text: string, action: () => void) =>
    button(text, () => {
      entries.hidePopover()
      action()
    })
  entries.append(entry('내 계정', openAccount), entry('로그아웃', signOut))
  const name = element('span', undefined, 'cut')
  const opener = button('', () => {})
  opener.className = 'quiet'
  opener.popoverTargetElement = entries
  opener.append(name, icon('chevron-down'))
  const menu = element('div', undefined, USER_MENU)
  menu.append(opener, entries)
  const showUser = () => (name.textContent = name.title = user.name || user.email)
  showUser()
  return { element: menu, showUser }
}
