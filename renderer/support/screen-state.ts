/*
 * Reads the visible page out of the DOM and condenses it to a small record: pressed tabs, chosen
 * filters, messages, window size, and the market on the stores page. Every text passes through
 * `tidy`, which bounds its length.
 */
import type { ReportScreenState } from '../../shared/notices/error-report'
import type { Home } from '../frame/home-parts'

/**
 * What the seller is looking at, for the maker. Rows of lists and tables are never read: they hold the data of customers.
 */
export function collectScreen({ currentPage, data }: Home): ReportScreenState {
  const page = currentPage()
  const store = data.stores.find(({ storeId }) => storeId === data.selectedStore)
  // The first panel that is not hidden. When there is none, `found` gives empty lists, and so no
  // tabs or filters.
  const panel = [...document.querySelectorAll<HTMLElement>('.page-panel')].find(({ hidden }) => !hidden)
  const found = <Found extends HTMLElement>(selector: string, within: ParentNode | undefined) => [
    ...(within?.querySelectorAll<Found>(selector) ?? []),
  ]
  const tabs = found('[data-tabs] > [aria-pressed="true"]', panel).map((tab) => tidy(nameOf(tab), 60))
  const filters = found<HTMLSelectElement>('select', panel).map((list) => [
    tidy(list.ariaLabel || list.name, 60),
    tidy(list.selectedOptions[0]?.textContent, 100),
  ])
  // Searched in the whole document, not just the panel, so banners count too. Messages inside
  // dialogs and those not rendered are left out.
  const messages = found('.error, .alert, [role="alert"]', document)
    .filter((message) => message.closest('dialog') === null && message.checkVisibility())
    .map((message) => tidy(message.innerText, 200))
  // Blanks and repeated messages go before the cut, so they use up none of the places.
  return {
    page,
    ...(page === 'stores' && store !== undefined && { market: store.marketplaceType }),
    tabs: tabs.filter(Boolean).slice(0, 10),
    filters: Object.fromEntries(filters.filter(([key, chosen]) => key && chosen)),
    messages: [...new Set(messages.filter(Boolean))].slice(0, 20),
    window: { width: innerWidth, height: innerHeight },
  }
}

const nameOf = (control: HTMLElement) => control.ariaLabel || control.innerText

/**
 * Whitespace is collapsed before the cut, so the limit counts what is left.
 */
const tidy = (text: string | null | undefined, longest: number) =>
  (text ?? '').replaceAll(/\s+/g, ' ').trim().slice(0, longest)
