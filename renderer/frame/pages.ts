import { element } from '../ui/elements'
import { type PageId, pageTitles } from './nav-config'
import type { SetupStepId } from './screens'

/** What a page is to open with. */
export interface Wanted {
  storeId?: string
  step?: SetupStepId
  /** The store whose product registration settings are to be filled in. */
  registerFocus?: string
}

interface PagesDeps {
  isCurrent: () => boolean
  /** Draws or wakes a page; selecting a page that shows already does it again. */
  pageRenderers: Readonly<Record<PageId, () => void>>
  /** Told before the page opens. */
  onTurn: (next: PageId) => void
  onShown: () => void
}

const LEAVE_EDITS = '저장하지 않은 변경 사항이 있습니다. 이동하면 변경 사항을 버립니다.'

/** The home's pages, of which one shows. */
export class Pages {
  current: PageId = 'orders'
  /** As the stores page reports them. */
  unsavedEdits = 0
  #turn = 0
  #wanted: Wanted = {}
  readonly panels: Readonly<Record<PageId, HTMLElement>> = {
    orders: panelOf('orders'),
    inquiries: panelOf('inquiries'),
    products: panelOf('products'),
    stores: panelOf('stores'),
    'app-settings': panelOf('app-settings'),
    account: panelOf('account'),
    diagnostics: panelOf('diagnostics'),
    reports: panelOf('reports'),
  }

  constructor(private readonly deps: PagesDeps) {
    this.#showPanel()
  }

  /** False when the seller stays with unsaved edits. What was wanted of the page is forgotten then. */
  readonly select = (next: PageId, wanted: Wanted = {}): boolean => {
    const hasEdits = this.current === 'stores' && this.unsavedEdits > 0
    if (hasEdits && (next === this.current || !confirm(LEAVE_EDITS))) return false
    this.current = next
    this.unsavedEdits = 0
    this.#turn++
    this.#wanted = wanted
    this.#showPanel()
    this.deps.onTurn(next)
    this.deps.pageRenderers[next]()
    this.deps.onShown()
    return true
  }

  takeWanted(): Wanted {
    const wanted = this.#wanted
    this.#wanted = {}
    return wanted
  }

  /** For pages that are drawn anew at each visit: answers to an earlier visit come too late. */
  ofThisVisit(): () => boolean {
    const turn = this.#turn
    return () => this.deps.isCurrent() && turn === this.#turn
  }

  #showPanel() {
    for (const [id, panel] of Object.entries(this.panels)) panel.hidden = id !== this.current
  }
}

function panelOf(page: PageId) {
  const panel = element('section', undefined, 'page-panel scroll')
  panel.ariaLabel = pageTitles[page]
  return panel
}
