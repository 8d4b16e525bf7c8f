import { isRecord } from '../../shared/base/checks'
import type {
  SharedSettings,
  SharedSettingsDocument,
  SharedSettingsPatch,
} from '../../shared/account/app-settings-sync'
import type {
  Store,
  StoreConvertRequest,
  StoreConvertResult,
  StoreCreateRequest,
  StoreSettingsView,
} from '../../shared/stores/store-record'
import { creationBody, settingsPatch, settingsView, withoutNulls } from '../../shared/stores/store-wire'
import type { KovelaUser } from '../../shared/account/user'
import type { AppInfo, AutomationLeaseReply } from '../../shared/market/automation-lease'
import type { LlmRequest } from '../../shared/products/prepare/types'
import { poolProducts } from '../../shared/products/pool-product'
import type { PreparedProduct } from '../../shared/products/prepared-product'
import type { ErrorReportItem, ErrorReportRecord } from '../../shared/notices/error-report'
import type { ServerNotification } from '../../shared/notices/server-notification'
import { MINUTE, SECOND } from '../../shared/base/time'
import {
  KovelaApiError,
  KovelaRequest,
  type KovelaRequestDeps,
  type Method,
  type RequestOptions,
  unreadableAnswer,
} from './kovela-request'

/** Short, because the person waits for it while signing out. */
const FAREWELL_TIMEOUT_MS = 3 * SECOND
const REPORT_TIMEOUT_MS = 30 * SECOND
const LLM_TIMEOUT_MS = 2 * MINUTE

export interface Page<Item> {
  items: Item[]
  cursor?: string | null
  hasMore?: boolean
}

/** The backend's calls, one function each. All reject with a `KovelaApiError`. */
export class KovelaApi {
  readonly #request: KovelaRequest
  readonly #deps: KovelaRequestDeps
  readonly onSessionExpired: KovelaRequest['onSessionExpired']

  constructor(deps: KovelaRequestDeps) {
    this.#deps = deps
    this.#request = new KovelaRequest(deps)
    this.onSessionExpired = (renew) => this.#request.onSessionExpired(renew)
  }

  /** Why the last call did not arrive or got no proper answer, where that is known, in words for the seller. */
  readonly connectionFault = (): string | undefined => this.#request.fault

  /** Keeps the token only if `wanted` still returns true when the answer arrives. */
  signIn(email: string, password: string, wanted?: () => boolean): Promise<KovelaUser> {
    return this.#enter('/user/sign-in', { email, password }, wanted)
  }

  signUp(input: { email: string; password: string; name: string; phoneNumber: string }): Promise<KovelaUser> {
    return this.#enter('/user/sign-up', input)
  }

  /** The user of the saved token; undefined when there is no valid one. */
  async restore(): Promise<KovelaUser | undefined> {
    const { token } = this.#deps
    await token.ready
    const used = token.findToken()
    if (used === undefined) return undefined
    try {
      return await this.profile()
    } catch (error) {
      if (!isSessionRefused(error)) throw error
      // Somebody may have signed in meanwhile, and that token must stay.
      if (token.loadToken() === used) token.deleteToken()
      return undefined
    }
  }

  /** Ends the session on this computer even if the backend fails. `last` is work that still needs the session there. */
  async signOut(last?: Promise<unknown>) {
    const { token } = this.#deps
    await token.ready
    const used = token.loadToken()
    // Locally first: the backend may not answer, and the person may quit before it does.
    token.forgetToken()
    await last
    // Somebody may have signed in since.
    if (token.loadToken() === used) token.deleteToken()
    try {
      await this.#request.send('POST', '/user/sign-out', {
        token: used,
        sessionless: true,
        timeoutMs: FAREWELL_TIMEOUT_MS,
      })
    } catch {
      // The token is not used again, and expires at the backend.
    }
  }

  profile() {
    return this.#ask<KovelaUser>('GET', '/user/me')
  }

  updateProfile(patch: { name?: string; phoneNumber?: string }) {
    return this.#ask<KovelaUser>('PATCH', '/user/me', { body: patch })
  }

  changePassword(body: { currentPassword: string; newPassword: string }) {
    return this.#tell('PUT', '/user/me/password', { body })
  }

  /** Records a visit in the background; a failure is ignored. */
  visit() {
    this.#request.send('POST', '/user/visit').catch(() => {})
  }

  /** All stores of the account in the backend's order. Rejects if any page of the list cannot be read. */
  async listStores(): Promise<Store[]> {
    const stores: Store[] = []
    const seen = new Set<string>()
    let cursor: string | null | undefined
    do {
      const next = cursor ? `&cursor=${encodeURIComponent(cursor)}` : ''
      // One after another, because each page names the next.
      const page = await this.#ask<Page<Store>>('GET', `/stores?limit=100${next}`)
      if (!Array.isArray(page.items)) throw unreadableAnswer()
      stores.push(...page.items.map(withoutNulls))
      cursor = page.cursor
      if (cursor && seen.has(cursor)) throw unreadableAnswer()
      if (cursor) seen.add(cursor)
    } while (cursor)
    return stores
  }

  /** The result contains the supplier's password, so it must not reach the page. */
  async getStore(storeId: string) {
    return withoutNulls(await this.#ask<Store>('GET', `/stores/${encodeURIComponent(storeId)}`))
  }

  async getStoreSettings(storeId: string): Promise<StoreSettingsView> {
    return settingsView(await this.getStore(storeId))
  }

  async saveStoreSettings(storeId: string, patch: Record<string, unknown>): Promise<StoreSettingsView> {
    const body = settingsPatch(patch)
    const route = `/stores/${encodeURIComponent(storeId)}`
    return settingsView(withoutNulls(await this.#ask<Store>('PATCH', route, { body })))
  }

  async createStore(input: StoreCreateRequest): Promise<StoreSettingsView> {
    const body = creationBody(input)
    return settingsView(withoutNulls(await this.#ask<Store>('POST', '/stores', { body })))
  }

  deleteStore(storeId: string) {
    return this.#tell('DELETE', `/stores/${encodeURIComponent(storeId)}`)
  }

  async convertStore(storeId: string, body: StoreConvertRequest) {
    const route = `/stores/${encodeURIComponent(storeId)}/convert`
    return withoutNulls(await this.#ask<StoreConvertResult>('POST', route, { body }))
  }

  registerOwnerclanPartner(storeId: string) {
    return this.#ask<{ status: string }>('POST', `/stores/${encodeURIComponent(storeId)}/ownerclan/partner`)
  }

  getAppSettings() {
    return this.#ask<SharedSettingsDocument>('GET', '/app-settings')
  }

  patchAppSettings(patch: SharedSettingsPatch) {
    return this.#ask<SharedSettingsDocument>('PATCH', '/app-settings', { body: { patch } })
  }

  seedAppSettings(settings: SharedSettings) {
    return this.#ask<{ seeded: boolean; document: SharedSettingsDocument }>('POST', '/app-settings/seed', {
      body: { settings },
    })
  }

  claimAutomationLease(deviceId: string, label: string, app?: AppInfo) {
    return this.#ask<AutomationLeaseReply>('POST', '/automation/claim', { body: { deviceId, label, app } })
  }

  /** Without `takeover` this computer does not take the lease, even if nobody holds it. */
  heartbeatAutomationLease(deviceId: string, label: string, takeover = true, app?: AppInfo) {
    return this.#ask<AutomationLeaseReply>('POST', '/automation/heartbeat', {
      body: { deviceId, label, ...(!takeover && { takeover }), app },
    })
  }

  releaseAutomationLease(deviceId: string) {
    return this.#tell('POST', '/automation/release', {
      body: { deviceId },
      timeoutMs: FAREWELL_TIMEOUT_MS,
    })
  }

  postAppCommandResult(commandId: string, body: { installId: string; ok: boolean; result: string }) {
    return this.#tell('POST', `/automation/commands/${encodeURIComponent(commandId)}/result`, { body })
  }

  getNotifications({ since, until, cursor }: { since: number; until: number; cursor?: string }) {
    const next = cursor ? `&cursor=${encodeURIComponent(cursor)}` : ''
    const route = `/notifications?since=${since}&until=${until}&limit=500${next}`
    return this.#ask<Page<ServerNotification>>('GET', route)
  }

  postDiagnosticReport(report: object) {
    return this.#tell('POST', '/diagnostics/reports', { body: report })
  }

  createErrorReport(payload: object) {
    return this.#ask<{ reportId: string }>('POST', '/error-reports', {
      body: payload,
      timeoutMs: REPORT_TIMEOUT_MS,
    })
  }

  /** `data`: a JPEG in base64. */
  uploadErrorReportScreenshot(reportId: string, data: string) {
    return this.#upload(reportId, 'screenshot', data)
  }

  uploadErrorReportReferenceImage(reportId: string, data: string) {
    return this.#upload(reportId, 'reference-image', data)
  }

  async listErrorReports(cursor?: string) {
    const next = cursor ? `&cursor=${encodeURIComponent(cursor)}` : ''
    const page = await this.#ask<Page<ErrorReportItem>>('GET', `/error-reports?limit=20${next}`)
    if (!Array.isArray(page.items)) throw unreadableAnswer()
    return page
  }

  getErrorReport(reportId: string) {
    return this.#ask<ErrorReportRecord>('GET', `/error-reports/${encodeURIComponent(reportId)}`)
  }

  postErrorReportMessage(reportId: string, body: string) {
    return this.#ask<ErrorReportRecord>('POST', `/error-reports/${encodeURIComponent(reportId)}/messages`, {
      body: { body },
    })
  }

  postStockReport(observation: object) {
    return this.#tell('POST', '/stock-reports', { body: observation })
  }

  getKakaoStatus() {
    return this.#ask<{ available: boolean }>('GET', '/kakao/status')
  }

  postKakaoOrderEvent(event: object) {
    return this.#ask<{ sent: boolean; skipped?: string }>('POST', '/kakao/order-events', { body: event })
  }

  /** At most 100 at a time, as for `productsByIds`. */
  randomProducts(count: number) {
    return this.#pool(`/products/random?count=${count}`)
  }

  /** Leaves out products that the backend does not know. */
  productsByIds(ids: readonly string[]) {
    return this.#pool(`/products?${new URLSearchParams({ ids: ids.join(',') })}`)
  }

  forbiddenWords() {
    return this.#ask<{ words: string[] }>('GET', '/products/forbidden-words')
  }

  createProduct(body: { product: object }) {
    return this.#tell('POST', '/products', { body })
  }

  suspendedProduct(productId: string, body: object = {}) {
    return this.#tell('POST', `/products/${encodeURIComponent(productId)}/suspended`, { body })
  }

  llmChat(body: LlmRequest) {
    return this.#ask<{ result: unknown }>('POST', '/llm/chat', { body, timeoutMs: LLM_TIMEOUT_MS })
  }

  searchConfig() {
    return this.#ask<{ host: string; manutagIndex: string; key: string }>('GET', '/config/search')
  }

  async #pool(route: string): Promise<{ items: PreparedProduct[] }> {
    const { items } = await this.#ask<{ items: unknown }>('GET', route)
    return { items: poolProducts(items) }
  }

  /** Checks only that the answer is an object. Its fields are checked where they are used. */
  async #ask<Answer extends object>(
    method: Method,
    route: string,
    options?: RequestOptions,
  ): Promise<Answer> {
    const answer = await this.#request.send(method, route, options)
    if (!isRecord(answer)) throw unreadableAnswer()
    // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- the backend is the maker's own
    return answer as Answer
  }

  async #tell(method: Method, route: string, options?: RequestOptions): Promise<void> {
    await this.#request.send(method, route, options)
  }

  async #enter(route: string, body: object, wanted = () => true): Promise<KovelaUser> {
    const { token, user } = await this.#ask<{ token?: unknown; user?: KovelaUser }>('POST', route, {
      body,
      sessionless: true,
    })
    if (typeof token !== 'string' || token === '' || !isRecord(user)) throw unreadableAnswer()
    if (wanted()) this.#deps.token.saveToken(token)
    return user
  }

  #upload(reportId: string, kind: string, data: string) {
    return this.#tell('PUT', `/error-reports/${encodeURIComponent(reportId)}/${kind}`, {
      body: { contentType: 'image/jpeg', data },
      timeoutMs: REPORT_TIMEOUT_MS,
    })
  }
}

const isSessionRefused = (error: unknown) =>
  error instanceof KovelaApiError &&
  error.status === 401 &&
  (error.code === 'SESSION_INVALID' || error.code === 'SESSION_REQUIRED')
