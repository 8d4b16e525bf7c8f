import type { LoginAlertCard, LoginAlertsSnapshot, SupplierAlert } from '../../../shared/market/login-alerts'
import { type MarketArea, type MarketplaceType, marketplaces } from '../../../shared/market/marketplace'
import type { Clock } from '../../base/clock'
import type { LoginContinueSnapshot } from './renewal/login-continue'
import { type LoginStoreRow, groupLoginTargets, titleOf } from './login-targets'
import type { MarketCooldown } from '../traffic/market-cooldown'

/** Everything here is read from memory, because the cards are rebuilt after every change. */
interface LoginAlertsInputs {
  /** A store that has lost its login keeps the slot that it had last. */
  stores: () => LoginStoreRow[]
  isLoggedOut: (market: MarketArea, slotId: string) => boolean
  /** Whether any account is logged in. */
  hasLogin: () => boolean
  cooldown: (market: MarketArea) => MarketCooldown | undefined
  /** Whether a login of this account, or of one of these stores, waits for a second factor. */
  twoFactor: (market: MarketplaceType, slotId: string, storeIds: readonly string[]) => boolean
  /** Whether their login window shows that the saved password is wrong. */
  wrongPassword: (market: MarketplaceType, slotId: string, storeIds: readonly string[]) => boolean
  loginContinue: () => LoginContinueSnapshot
}

interface LoginAlertsDeps extends LoginAlertsInputs {
  clock: Pick<Clock, 'after'>
  publish: (snapshot: LoginAlertsSnapshot) => void
}

/** The problems with marketplaces or the supplier that are shown above every screen. */
export function buildLoginAlerts(inputs: LoginAlertsInputs): LoginAlertsSnapshot {
  const rows = inputs.stores()
  const logins = inputs.loginContinue()
  const cards = [
    ...accountCards(rows, inputs),
    ...blockedCards(rows, inputs),
    ...logins.ownerclan.map((store) =>
      supplierCard(store.isMissing ? 'ownerclan-missing' : 'ownerclan', store),
    ),
    ...logins.ownerclanBalance.map((store) => supplierCard('ownerclan-balance', store)),
  ]
  const progress = progressOf(logins)
  return {
    cards,
    ...(rows.length > 0 && !inputs.hasLogin() && { isLoggedOut: true }),
    ...(progress && { progress }),
  }
}

function accountCards(
  rows: readonly LoginStoreRow[],
  { isLoggedOut, twoFactor, wrongPassword }: LoginAlertsInputs,
): LoginAlertCard[] {
  const titles = new Map(rows.map((row) => [row.storeId, titleOf(row)]))
  return groupLoginTargets(rows).flatMap(({ key, market, slotId, storeIds }) => {
    const kind = twoFactor(market, slotId, storeIds)
      ? 'two-factor'
      : wrongPassword(market, slotId, storeIds)
        ? 'wrong-password'
        : isLoggedOut(marketplaces[market].area, slotId)
          ? 'logged-out'
          : undefined
    const stores = storeIds.map((storeId) => titles.get(storeId) ?? storeId)
    return kind === undefined ? [] : [{ kind, key, market, storeId: storeIds[0]!, storeIds, stores }]
  })
}

function blockedCards(rows: readonly LoginStoreRow[], { cooldown }: LoginAlertsInputs): LoginAlertCard[] {
  return Object.values(marketplaces).flatMap(({ type: market, area }) => {
    const stores = rows.filter(({ marketplaceType }) => marketplaceType === market).map(titleOf)
    const pause = cooldown(area)
    return pause === undefined || stores.length === 0
      ? []
      : [{ kind: 'blocked', key: `blocked:${market}`, market, stores, code: pause.code, until: pause.until }]
  })
}

const supplierCard = (
  kind: SupplierAlert['kind'],
  store: { storeId: string; title: string },
): LoginAlertCard => ({
  kind,
  key: `${kind}:${store.storeId}`,
  storeId: store.storeId,
  stores: [titleOf(store)],
})

function progressOf({ running, items }: LoginContinueSnapshot): LoginAlertsSnapshot['progress'] {
  if (!running || items.length === 0) return undefined
  const position = (state: string) => items.findIndex((item) => item.state === state) + 1
  return { current: position('active') || position('waiting') || items.length, total: items.length }
}

/** Sends the cards to the page when they have changed. */
export class LoginAlerts {
  #queued = false
  #sent = ''

  constructor(private readonly deps: LoginAlertsDeps) {}

  snapshot(): LoginAlertsSnapshot {
    return buildLoginAlerts(this.deps)
  }

  /** Call it when something that the cards show may have changed. Several calls in a row rebuild them once. */
  readonly changed = () => {
    if (this.#queued) return
    this.#queued = true
    this.deps.clock.after(0, () => {
      this.#queued = false
      const snapshot = this.snapshot()
      const text = JSON.stringify(snapshot)
      if (text === this.#sent) return
      this.#sent = text
      this.deps.publish(snapshot)
    })
  }
}
