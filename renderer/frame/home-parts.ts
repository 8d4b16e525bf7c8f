import type { AppSettings } from '../../shared/account/settings-record'
import type { StoreSetupStep } from '../../shared/stores/store-setup-record'
import { element } from '../ui/elements'
import type { DataListener, HomeData } from './home-data'
import { type PageId, pageTitles } from './nav-config'
import type { VersionCard } from './version-card'

/*
 * What the home gives to its pages and other parts, and what it expects of them. A new page, drawer or control is a file
 * of its own and a line in renderer.ts.
 */

export interface Home {
  /** False once the session has ended: answers that arrive later must be dropped. */
  isCurrent: () => boolean
  /** Holds the newest values for as long as the session lasts. */
  settings: AppSettings
  /** Returns false when the settings could not be saved; the home has shown the reason then. */
  saveSettings: (change: Partial<AppSettings>) => Promise<boolean>
  data: HomeData
  version: VersionCard
  currentPage: () => PageId
  /** Whether something may open by itself over the page: not while the seller types, or looks at a dialog or
   * a drawer. */
  mayCover: () => boolean
  /** Shows a page. Returns false when the seller chose to stay with unsaved edits. */
  go: (page: PageId, wanted?: Wanted) => boolean
  /** Collects the orders of all stores now, unless a collection is running. */
  collect: () => void
  /** Shows a message below the pages until the next one. */
  say: (message: string) => void
  /** The top bar, before the user menu. */
  bar: Place
  /** Between the top bar and everything else. */
  banner: Place
  /** Above the page. */
  strip: Place
  /** Beside the page, at its right. */
  side: Place
  /** Drawers that lie over the page while they aren't `hidden`. Each sends `COVER_CLOSED` when it has closed. */
  drawers: Place
}

export interface Place {
  add: (...parts: HTMLElement[]) => void
}

/** What a page is asked to show when it opens. */
export interface Wanted {
  storeId?: string
  /** One order of that store. */
  orderNo?: string
  /** The place in that store's settings where this set-up step is done. */
  step?: SetupStepId
  /** The orders of this status: `new` or `oc-missing`. */
  filter?: string
  /** The form that adds a store. */
  add?: true
  /** The page's settings drawer, at that store if one is named. */
  settings?: true
}

export type SetupStepId = StoreSetupStep['id']

/** Lives as long as the home. It puts its elements into the home's places. */
export interface HomePart extends DataListener {
  /** Called when another page has opened. */
  pageShown?: () => void
  end?: () => void
}

export interface HomePage extends HomePart {
  id: PageId
  panel: HTMLElement
  /** The header that gets the button of the page's settings drawer. */
  header?: HTMLElement
  /** Called for every visit, and again when the page is chosen while it shows. `isShown` turns false when that ends. */
  open?: (wanted: Wanted, isShown: () => boolean) => void
  /** Shows what is wanted while the page is open already. Without it the page opens anew. */
  show?: (wanted: Wanted) => void
  leave?: () => void
  /** Nothing opens over this page by itself. */
  staysClear?: true
  /** While true, the home asks before it shows another page. */
  hasEdits?: () => boolean
  /** Gets the keys that are no shortcut of the home. */
  keydown?: (event: KeyboardEvent) => void
}

export interface SettingsDrawer {
  open: (storeId?: string) => void
  destroy: () => void
}

type MountDrawer = (header: HTMLElement, settings: AppSettings, isCurrent: () => boolean) => SettingsDrawer

export interface HomeScreens {
  pages: readonly ((home: Home) => HomePage)[]
  /** The settings drawer of each page that has one. */
  drawers: Partial<Record<PageId, MountDrawer>>
  /** Everything else, in the order in which the controls stand in the top bar. */
  parts: readonly ((home: Home) => HomePart)[]
}

export function pagePanel(id: PageId): HTMLElement {
  const panel = element('section', undefined, 'page-panel scroll')
  panel.ariaLabel = pageTitles[id]
  panel.tabIndex = -1
  return panel
}

/** Stands in for a page that isn't built yet. */
export function quietPage(id: PageId): HomePage {
  const panel = pagePanel(id)
  const text = element('div', undefined, 'empty-page')
  text.append(element('h2', pageTitles[id]), element('p', '아직 준비 중인 화면입니다.', 'muted'))
  panel.append(text)
  return { id, panel }
}
