import type { StoreListRow } from '../../shared/stores/store-record'
import type { StoreSetupStep, StoreSetupView } from '../../shared/stores/store-setup-record'
import type { AppSettings } from '../../shared/account/settings-record'
import type { IpcResult } from '../../shared/bridge-contract'
import type { InquiriesSnapshot } from '../../shared/inquiries/inquiry-record'
import type { LoginStatus } from '../../shared/market/login'
import type { OrdersSnapshot } from '../../shared/orders/snapshot'
import { loginAlerts } from '../attention/login-alerts'
import { renderNotifications } from '../attention/notifications'
import { renderWorkboard } from '../orders/workboard'
import { storeManagement } from '../stores/stores'
import { element } from '../ui/elements'
import type { PageId } from './nav-config'

/*
 * The screens that the home mounts, and what each gives and gets. Whoever builds one puts its function into the table at
 * the end. One that is missing there has a quiet line in its place, and no control leads to what it would offer.
 */

type IsCurrent = () => boolean

export interface WorkboardController {
  /** The home puts its inquiry chip behind the first element and the settings button at the end. */
  heading: HTMLElement
  update: (snapshot: OrdersSnapshot | undefined, initial: boolean, stores: readonly StoreListRow[]) => void
  updateStores: (stores: readonly StoreListRow[]) => void
  setActive: (active: boolean) => void
  /** Chooses a status filter: `new` or `oc-missing`. */
  navigate: (filter: string) => void
  searchOrder: (storeId: string, orderNo: string) => void
  keydown: (event: KeyboardEvent) => void
}

export interface InquiriesController {
  update: (inquiries: InquiriesSnapshot | undefined, orders: OrdersSnapshot | undefined) => void
  setActive: (active: boolean) => void
  keydown: (event: KeyboardEvent) => void
  destroy: () => void
}

/** What the stores page tells the menu. */
export interface StoreMenuState {
  /** Missing until the page has read them: the menu keeps those that it knows. */
  stores?: readonly StoreListRow[]
  /** Empty for none. */
  selectedId: string
}

export interface StoresHandle {
  choose: (storeId: string) => void
  refreshStatuses: () => void
  add: () => void
  revealSetup: (storeId: string, step: SetupStepId) => void
}

export type SetupStepId = StoreSetupStep['id']

export interface DiagnosticsController {
  render: () => void
  updateStores: (
    stores: readonly StoreListRow[],
    orders?: OrdersSnapshot,
    inquiries?: InquiriesSnapshot,
  ) => void
  stop: () => void
}

export interface ReportsController {
  setActive: (active: boolean) => void
  refresh: () => void
  stop: () => void
}

export interface ErrorReportContext {
  page: () => { page: PageId; market?: string }
  sent: () => void
  openReports: () => void
}

export interface Screens {
  renderWorkboard: (
    panel: HTMLElement,
    detail: HTMLElement,
    isCurrent: IsCurrent,
    collect: () => void,
    openStores: () => void,
  ) => WorkboardController
  mountOrderSettings: (
    heading: HTMLElement,
    settings: AppSettings,
    isCurrent: IsCurrent,
  ) => { open: (storeId?: string) => void; destroy: () => void }
  renderInquiries: (
    panel: HTMLElement,
    settings: AppSettings,
    isCurrent: IsCurrent,
    openOrder: (storeId: string, orderNo: string) => void,
  ) => InquiriesController
  /** Answers the function that takes new snapshots. */
  renderProducts: (
    panel: HTMLElement,
    isCurrent: IsCurrent,
    initial: OrdersSnapshot | undefined,
    collect: () => void,
    onRegisterSetup: (storeId: string, missing: string[]) => void,
    focusSetupStoreId?: string,
  ) => (snapshot: OrdersSnapshot) => void
  storeManagement: (
    panel: HTMLElement,
    isCurrent: IsCurrent,
    onStatus: (store: StoreListRow, status: LoginStatus) => void,
    /** Takes the number of unsaved edits. */
    onChanges: (count: number) => void,
    onMenu: (state: StoreMenuState) => void,
    initialList?: Promise<IpcResult<StoreListRow[]>>,
    initialStoreId?: string,
    initialSetupStep?: SetupStepId,
  ) => StoresHandle
  /** Answers the function that ends it. */
  renderNotifications: (
    header: HTMLElement,
    workspace: HTMLElement,
    isCurrent: IsCurrent,
    setup: {
      go: (view: StoreSetupView, step: SetupStepId) => void
      onViews: (views: readonly StoreSetupView[]) => void
    },
  ) => () => void
  loginAlerts: (
    isCurrent: IsCurrent,
    openStoreSettings: (storeId: string) => void,
  ) => { element: HTMLElement; stop: () => void }
  diagnosticsController: (
    panel: HTMLElement,
    banner: HTMLElement,
    isCurrent: IsCurrent,
    navigate: () => void,
    openStore: (storeId: string) => void,
    back: () => void,
  ) => DiagnosticsController
  errorReportsController: (
    panel: HTMLElement,
    isCurrent: IsCurrent,
    newCount: (count: number) => void,
  ) => ReportsController
  setErrorReportContext: (context?: ErrorReportContext) => void
  openErrorReport: () => void
  renderAiChat: (header: HTMLElement, workspace: HTMLElement, isCurrent: IsCurrent) => () => void
  /** Fills the app settings page; the version card is the home's own. */
  renderAppSettings: (panel: HTMLElement, parts: AppSettingsParts) => void
}

export interface AppSettingsParts {
  settings: AppSettings
  saveSettings: (patch: Partial<AppSettings>, onFailure?: () => void) => Promise<void>
  versionCard: HTMLElement
  openOrderSettings: () => void
  openDiagnostics: () => void
}

/** A place that is ready for its screen. */
export function emptyPage(panel: HTMLElement, title: string): void {
  const place = element('div', undefined, 'empty-page')
  place.append(element('h2', title), element('p', '아직 준비 중인 화면입니다.', 'muted'))
  panel.replaceChildren(place)
}

export const screens: Partial<Screens> = {
  renderWorkboard,
  storeManagement,
  renderNotifications,
  loginAlerts,
}
