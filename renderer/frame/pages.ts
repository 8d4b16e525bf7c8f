import {
  type Home,
  type HomePage,
  type HomeScreens,
  quietPage,
  type SettingsDrawer,
  type Wanted,
} from './home-parts'
import { type PageId, pageIds } from './nav-config'

const LEAVE_EDITS = '저장하지 않은 변경 사항이 있습니다. 이동하면 변경 사항을 버립니다.'

/** The pages of the home, one of which shows. */
export class Pages {
  readonly all: readonly HomePage[]
  readonly #drawers = new Map<PageId, SettingsDrawer>()
  #shown: HomePage | undefined
  #visit = 0

  constructor(
    private readonly home: Home,
    { pages, drawers }: HomeScreens,
    private readonly onShown: (page: PageId) => void,
  ) {
    const built = pages.map((make) => make(home))
    this.all = pageIds.map((id) => built.find((page) => page.id === id) ?? quietPage(id))
    for (const { id, header } of this.all) {
      const drawer = header && drawers[id]?.(header, home.settings, home.isCurrent)
      if (drawer) this.#drawers.set(id, drawer)
    }
  }

  get current(): PageId {
    return this.#shown?.id ?? 'orders'
  }

  get staysClear(): boolean {
    return this.#shown?.staysClear === true
  }

  /** Returns false when the seller chose to stay with unsaved edits. */
  go(id: PageId, wanted: Wanted = {}): boolean {
    const from = this.#shown
    const to = this.all.find((page) => page.id === id)
    if (to === undefined) return false
    const isWanted = Object.keys(wanted).length > 0
    if (to === from && to.show !== undefined && isWanted) to.show(wanted)
    else {
      // Choosing the same page once more is no reason to lose edits, nor to ask.
      const isRepeated = to === from && !isWanted
      if (from?.hasEdits?.() && (isRepeated || !confirm(LEAVE_EDITS))) return false
      this.#open(to, wanted)
    }
    if (wanted.settings) this.#drawers.get(id)?.open(wanted.storeId)
    return true
  }

  /** For a key: Tab leads into the page then, and not first through all that stands before it. */
  readonly enter = (id: PageId) => {
    if (this.go(id)) this.#shown?.panel.focus({ preventScroll: true })
  }

  #open(page: HomePage, wanted: Wanted) {
    if (page !== this.#shown) this.#shown?.leave?.()
    this.#shown = page
    for (const { panel } of this.all) panel.hidden = panel !== page.panel
    const visit = ++this.#visit
    page.open?.(wanted, () => this.home.isCurrent() && visit === this.#visit)
    this.onShown(page.id)
  }

  readonly keydown = (event: KeyboardEvent): void => this.#shown?.keydown?.(event)

  end() {
    for (const drawer of this.#drawers.values()) drawer.destroy()
  }
}
