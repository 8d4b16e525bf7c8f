import { button, element } from '../ui/elements'
import { icon } from '../ui/icons'
import { automationChip } from './automation-chip'
import type { Home } from './home-parts'
import { inquiryChip } from './inquiry-chip'
import { logo } from './logo'

export function topBar(home: Home, menuToggle: HTMLButtonElement, signOut: () => void) {
  const bar = element('header', undefined, 'top-bar')
  const brand = element('div', undefined, 'brand')
  const toOrders = button('', () => home.go('orders'))
  toOrders.className = 'quiet home'
  toOrders.ariaLabel = '코벨라 — 주문관리로'
  toOrders.append(logo(), element('span', '코벨라'))
  brand.append(toOrders, menuToggle)
  const title = element('h1', undefined, 'cut')
  const automation = automationChip(home)
  const inquiries = inquiryChip(home)
  const menu = userMenu(home, signOut)
  const gap = element('span', undefined, 'gap')
  bar.append(brand, title, automation.element, gap, inquiries.element, menu.element)
  return {
    element: bar,
    title,
    add: (...controls: HTMLElement[]) => menu.element.before(...controls),
    inquiries: inquiries.showCount,
    stores: automation.show,
    user: menu.showUser,
    end: automation.stop,
  }
}

function userMenu({ data, go }: Home, signOut: () => void) {
  const entries = element('div', undefined, 'user-entries')
  entries.id = 'user-entries'
  entries.popover = 'auto'
  const entry = (text: string, action: () => void) =>
    button(text, () => {
      entries.hidePopover()
      action()
    })
  entries.append(
    entry('내 계정', () => go('account')),
    entry('로그아웃', signOut),
  )
  const name = element('span', undefined, 'cut')
  const opener = button('', () => {})
  opener.className = 'quiet'
  opener.popoverTargetElement = entries
  opener.append(name, icon('chevron-down'))
  const menu = element('div', undefined, 'user-menu')
  menu.append(opener, entries)
  menu.addEventListener('keydown', (event) => {
    if (!entries.matches(':popover-open')) return
    // The page below must not act on the keys of an open menu.
    event.stopPropagation()
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
    if (step === undefined) return
    event.preventDefault()
    const all = [...entries.querySelectorAll('button')]
    const place = all.findIndex((one) => one === document.activeElement)
    all.at(place < 0 && step < 0 ? -1 : (place + step) % all.length)?.focus()
  })
  const showUser = () => {
    name.textContent = name.title = data.user.name || data.user.email
  }
  showUser()
  return { element: menu, showUser }
}
