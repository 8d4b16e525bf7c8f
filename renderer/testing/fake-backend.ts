import { DAY } from '../../shared/base/time'
import { applyAppSettingsPatch, migrateAppSettings } from '../../shared/account/app-settings'
import type { AppSettings } from '../../shared/account/settings-record'
import type { StoreListRow } from '../../shared/stores/store-record'
import type { StoreSetupView } from '../../shared/stores/store-setup-record'
import type { KovelaUser } from '../../shared/account/user'
import type { Handlers } from '../../shared/bridge-contract'
import type { StoreSettings } from '../../shared/bridge-contract/stores'
import type { AutomationLeaseSnapshot } from '../../shared/market/automation-lease'
import type { LoginAlertsSnapshot } from '../../shared/market/login-alerts'
import type { LoginState } from '../../shared/market/login'
import type { InboxSnapshot } from '../../shared/notices/notice-record'
import type { UpdateState } from '../../shared/notices/update-state'
import type { AnswerDraft, InquiriesSnapshot } from '../../shared/inquiries/inquiry-record'
import type { OrdersSnapshot } from '../../shared/orders/snapshot'
import { type Assistant, assistantHandlers, someAssistant } from './assistant'
import { centerSetupHandlers } from './center-setup'
import { answeredInquiries, someInquiries } from './inquiries'
import { obligingActions } from './order-actions'
import { someSheet } from './order-sheet'
import { someOrders } from './orders'
import { countProducts, productActions, productHandlers } from './products'
import { type Support, someSupport, supportHandlers } from './support'

/** The data of a small Korean shop, from which the page's requests are answered. A test changes what it needs. */
export interface FakeBackend {
  /** Who is signed in. */
  user?: KovelaUser
  settings: AppSettings
  stores: StoreListRow[]
  /** By store id; the others are logged in. */
  logins: Map<string, LoginState>
  setup: StoreSetupView[]
  shownSteps: string[]
  orders: OrdersSnapshot
  inquiries: InquiriesSnapshot
  inbox: InboxSnapshot
  loginAlerts: LoginAlertsSnapshot
  lease: AutomationLeaseSnapshot
  update: UpdateState
  support: Support
  assistant: Assistant
}

const titles = [
  '달토끼상점',
  '구름살림',
  '별빛주방',
  '솔방울캠핑',
  '은하잡화',
  '토끼굴문구',
  '고래공구',
  '무지개욕실',
]
const markets = ['naver', 'naver', 'naver', 'naver', 'toss', 'toss', 'st11', 'st11'] as const

const now = Date.now()

export function someBackend({ stores = 8 } = {}): FakeBackend {
  const rows = Array.from({ length: stores }, (_, index): StoreListRow => {
    const turn = Math.floor(index / titles.length)
    return {
      storeId: `store-${index + 1}`,
      title: `${titles[index % titles.length]}${turn > 0 ? ` ${turn + 1}호점` : ''}`,
      marketplaceType: markets[index % markets.length] ?? 'naver',
      managedBy: 'app',
      missingInfo: [],
      registerSetupMissing: [],
      setupIncomplete: false,
    }
  })
  const settings = migrateAppSettings()
  for (const { storeId } of rows) {
    settings.autoOrderStores[storeId] = { enabled: true, minMarginRate: 10, enabledAt: now - 60 * DAY }
  }
  settings.autoFillStores = Object.fromEntries(
    rows.slice(0, 5).map(({ storeId }) => [storeId, { enabled: true, mode: 'limit', count: 1000 }]),
  )
  const orders = someOrders(rows)
  countProducts(orders)
  return {
    user: { userId: 'user-1', email: 'seondal@example.com', name: '김선달', phoneNumber: '010-1234-5678' },
    settings: { ...settings, launchAtLoginAsked: true },
    stores: rows,
    logins: new Map(),
    setup: rows.map(({ storeId, title, marketplaceType }) => ({
      storeId,
      title,
      marketplaceType,
      steps: [],
      complete: true,
      ownerclanSources: [],
    })),
    shownSteps: [],
    orders,
    inquiries: someInquiries(rows, orders.orders),
    inbox: { notifications: [], tasks: [], count: 0 },
    loginAlerts: { cards: [] },
    lease: {
      owner: true,
      isOwner: true,
      ownerDeviceId: 'this-computer',
      ownerLabel: '',
      heartbeatAt: now,
      lastConfirmedAt: now,
      vacant: false,
    },
    update: { currentVersion: '1.8.0', status: 'latest', message: '최신 버전입니다' },
    support: someSupport(),
    assistant: someAssistant(),
  }
}

/** The handlers of a single test. All other requests are answered from the fake backend, or refused as not built. */
export type SomeHandlers = { [Space in keyof Handlers]?: Partial<Handlers[Space]> }

export function handlersOf(backend: FakeBackend): SomeHandlers {
  const drafts: Record<string, AnswerDraft> = {}
  const statusOf = (storeId: string) => ({ state: backend.logins.get(storeId) ?? 'logged-in' })
  const signIn = (email: string) => {
    backend.user ??= { userId: 'user-1', email, name: '김선달', phoneNumber: '010-1234-5678' }
    return { user: backend.user, credentialSaved: true }
  }
  return {
    auth: {
      restore: () => backend.user,
      savedCredential: () => undefined,
      signIn,
      signUp: signIn,
      signOut: () => void (backend.user = undefined),
      updateProfile: (patch) => (backend.user = { ...signIn('').user, ...patch }),
      changePassword: () => ({}),
    },
    app: {
      getSettings: () => backend.settings,
      setSettings: (patch) => (backend.settings = applyAppSettingsPatch(backend.settings, patch)),
      copyText: () => {},
      openDataFolder: () => {},
      copyTable: () => {},
    },
    stores: {
      list: () => backend.stores,
      setupAll: () => backend.setup,
      shownSteps: () => backend.shownSteps,
      keepShownSteps: (steps) => void (backend.shownSteps = steps),
      getSettings: (storeId) => settingsOf(backend, storeId),
      saveSettings: (storeId, patch) => ({ ...settingsOf(backend, storeId), ...patch }),
      create({ title, marketplaceType }) {
        const storeId = `store-${backend.stores.length + 1}`
        backend.stores = [...backend.stores, { storeId, title, marketplaceType, managedBy: 'app' }]
        return settingsOf(backend, storeId)
      },
      convert(storeId, { title }) {
        backend.stores = backend.stores.map((row) =>
          row.storeId === storeId ? { ...row, title, managedBy: 'app' } : row,
        )
        return { store: settingsOf(backend, storeId), previous: {} }
      },
      delete: (storeId) => void (backend.stores = backend.stores.filter((row) => row.storeId !== storeId)),
      copyOwnerclanAccount: () => {},
      ...centerSetupHandlers,
    },
    smartstore: {
      status: statusOf,
      login(storeId) {
        backend.logins.delete(storeId)
        return statusOf(storeId)
      },
      logout(storeId) {
        backend.logins.set(storeId, 'logged-out')
        return statusOf(storeId)
      },
      openInCenter: () => {},
      getCredential: () => undefined,
      saveCredential: () => {},
      clearCredential: () => {},
      listAccountChannels: () => [],
    },
    orders: {
      get: () => backend.orders,
      getUnclear: (wanted) =>
        backend.orders.orders.filter(
          ({ storeId, unclearAction }) => storeId === wanted && unclearAction !== undefined,
        ),
      getSheet: (storeId, orderNo) => someSheet(backend.orders.orders, storeId, orderNo),
      refresh: () => {},
      refreshStoreOrders: () => {},
    },
    actions: { ...obligingActions, ...productActions },
    ...productHandlers,
    inquiries: {
      get: () => backend.inquiries,
      refresh: () => {},
      async answerInquiry(key) {
        const { inquiries } = backend.inquiries
        backend.inquiries = { ...backend.inquiries, inquiries: inquiries.filter((one) => one.key !== key) }
        return { ok: true, data: { verified: true } }
      },
      answered: () => answeredInquiries(backend.stores, backend.orders.orders),
      drafts: () => drafts,
      keepDraft: (name, draft) => void (drafts[name] = draft),
    },
    notifications: { get: () => backend.inbox, refresh: () => {}, read: () => {}, readAll: () => {} },
    loginAlerts: { get: () => backend.loginAlerts },
    automation: { status: () => backend.lease, claim: () => backend.lease },
    updates: { get: () => backend.update, check: () => backend.update, restart: () => {} },
    kakao: { status: () => ({ available: true }) },
    ...supportHandlers(backend.support),
    ...assistantHandlers(backend),
  }
}

function settingsOf({ stores }: FakeBackend, storeId: string): StoreSettings {
  const row = stores.find((store) => store.storeId === storeId)
  if (row === undefined) throw new Error(`No store ${storeId}`)
  const { title, marketplaceType, managedBy, missingInfo = [], registerSetupMissing = [] } = row
  const hasOwnerclanPassword = !missingInfo.includes('오너클랜 계정')
  return {
    storeId,
    title,
    marketplaceType,
    managedBy,
    hasOwnerclanPassword,
    ownerclanUserName: hasOwnerclanPassword ? 'moonrabbit' : undefined,
    credentials: marketplaceType === 'naver' ? { naver: { accountId: `ncp_${storeId}` } } : {},
    serviceCenterPhone: registerSetupMissing.length > 0 ? undefined : '02-000-0000',
    centerSetupSaved: missingInfo.every((missing) => missing === '오너클랜 계정'),
  }
}
