import { join } from 'node:path'
import type { KeyStore } from '../../platform/shell'
import { AccountSession, type SignedInServices } from '../account/account-session'
import { AuthToken } from '../account/auth-token'
import { CredentialStore } from '../account/credential-store'
import { KovelaApi } from '../account/kovela-api'
import { systemClock } from '../base/clock'
import type { HttpClient } from '../base/http-client'

interface AccountOptions extends SignedInServices {
  keyStore: KeyStore
  http: HttpClient
  dataFolder: string
  expired: () => void
}

/** Who works here: their secrets, the way to the backend, and their session. */
export function openAccount({ keyStore, http, dataFolder, expired, ...services }: AccountOptions) {
  const secretIn = (name: string) => ({
    file: join(dataFolder, name),
    keyStore,
    now: () => systemClock.now(),
  })
  const credentials = new CredentialStore(secretIn('credentials.bin'))
  const token = new AuthToken(secretIn('auth-token.bin'))
  const api = new KovelaApi({ http, clock: systemClock, token, expired })
  const session = new AccountSession({
    api,
    credentials,
    keyStoreReady: keyStore.ready,
    ...services,
  })
  return { api, credentials, session }
}
