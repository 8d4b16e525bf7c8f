import {
  type CapturedCredential,
  type CenterCredential,
  type NaverLoginMethod,
  credentialToSave,
} from '../../../../shared/account/center-credential'
import { type MarketplaceType, marketplaces } from '../../../../shared/market/marketplace'
import { MINUTE } from '../../../../shared/base/time'
import type { CredentialStore } from '../../../account/credential-store'
import type { Clock } from '../../../base/clock'
import { codeOf } from '../../../base/errors'
import { diag } from '../../../diagnostics/diag'
import { credentialSlotsOf } from './credential-slots'

interface CenterCredentialsDeps {
  clock: Pick<Clock, 'now'>
  credentials: CredentialStore
  /** The seller's setting for saving passwords. The login method is saved in any case. */
  autoSave: () => boolean
}

interface Stashed {
  credential?: CenterCredential
  method?: NaverLoginMethod
  expiresAt: number
}

const STASH_TTL_MS = 30 * MINUTE

/**
 * Saves the accounts that people logged in with, for the store's next login. A failure here never changes the result of
 * a login.
 */
export class CenterCredentials {
  /** Logins whose store is about to be added, by marketplace and account slot. Never saved to disk. */
  readonly #stash = new Map<string, Stashed>()

  constructor(private readonly deps: CenterCredentialsDeps) {}

  /** Call it after a login that the center has confirmed. */
  saveCenterCredential(
    market: MarketplaceType,
    storeId: string,
    captured?: CapturedCredential,
    method?: NaverLoginMethod,
  ) {
    const { credentials, autoSave } = this.deps
    const log = logOf(market, storeId)
    try {
      const slot = credentialSlotsOf(credentials)[market]
      const saved = slot.read(storeId)
      const credential = credentialToSave(autoSave(), captured, saved)
      if (credential !== undefined) {
        slot.save(storeId, credential, method)
        log('info', 'CENTER_CREDENTIAL_SAVED', '센터 로그인 계정을 자동입력으로 저장했습니다.')
      } else if (market === 'naver' && method !== undefined) {
        // A login without the saved account, such as by an open Naver session, doesn't show how that one logs in.
        const typed = captured?.username.trim()
        const isShown = typed ? typed === saved?.username : saved?.method === undefined
        if (isShown) credentials.saveSmartstoreLoginMethod(storeId, method)
      }
    } catch (error) {
      const code =
        codeOf(error) === 'ENCRYPTION_UNAVAILABLE'
          ? 'CENTER_CREDENTIAL_NO_ENCRYPTION'
          : 'CENTER_CREDENTIAL_SAVE_FAILED'
      log('warn', code, '센터 로그인 계정을 자동입력으로 저장하지 못했습니다.')
    }
  }

  /**
   * Call it with all stores of an account that has just logged in. Each has saved the password for itself, and the next
   * login without a person would try an old one.
   */
  renewPassword(
    market: MarketplaceType,
    storeIds: readonly string[],
    typed?: CapturedCredential,
    method?: NaverLoginMethod,
  ) {
    const saved = credentialSlotsOf(this.deps.credentials)[market]
    const username = typed?.username.trim()
    for (const storeId of storeIds) {
      if (username && saved.read(storeId)?.username === username) {
        this.saveCenterCredential(market, storeId, typed, method)
      }
    }
  }

  /** Call it after a login to an account whose store has not been added yet. */
  stashCenterCredential(
    market: MarketplaceType,
    slotKey: string,
    captured?: CapturedCredential,
    method?: NaverLoginMethod,
  ) {
    const credential = credentialToSave(this.deps.autoSave(), captured)
    if (credential === undefined && method === undefined) return
    const expiresAt = this.deps.clock.now() + STASH_TTL_MS
    this.#stash.set(`${market}:${slotKey}`, { credential, method, expiresAt })
  }

  /** Call it when the store of such a login has been added. */
  saveStashedCenterCredential(market: MarketplaceType, slotKey: string, storeId: string) {
    const key = `${market}:${slotKey}`
    const stashed = this.#stash.get(key)
    this.#stash.delete(key)
    if (stashed === undefined) return
    const fresh = stashed.expiresAt > this.deps.clock.now()
    this.saveCenterCredential(market, storeId, fresh ? stashed.credential : undefined, stashed.method)
  }
}

const logOf =
  (market: MarketplaceType, storeId: string) => (level: 'info' | 'warn', code: string, message: string) =>
    diag.log({ level, area: marketplaces[market].area, operation: 'login', code, message, storeId })
