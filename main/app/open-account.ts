import { hostname } from 'node:os'
import { AccountSession, type SignedInServices } from '../account/account-session'
import { AuthToken } from '../account/auth-token'
import { CredentialStore } from '../account/credential-store'
import { KovelaApi } from '../account/kovela-api'
import { SettingsStore } from '../account/settings'
import { SettingsSyncEngine } from '../account/settings-sync'
import type { HttpClient } from '../base/http-client'
import { AutomationLeaseManager } from '../market/automation-lease'
import type { AppContext } from './app-context'
import { appInfo } from './life/app-install'

export type Account = ReturnType<typeof openAccount>

/** Who works here, what they have set, and which of their computers does the automatic work. */
export function openAccount(context: AppContext, http: HttpClient, signedInServices: SignedInServices) {
  const { shell, line, clock, file, emit, services } = context
  const { keyStore } = shell
  const settings = new SettingsStore({ file: file('settings.json'), clock })
  settings.onSettingsChanged((changed) => emit('app', 'onSettingsUpdated', changed))

  const secretIn = (name: string) => ({ file: file(name), keyStore, now: () => clock.now() })
  const credentials = new CredentialStore(secretIn('credentials.bin'))
  const token = new AuthToken(secretIn('auth-token.bin'))
  const api = new KovelaApi({ http, clock, token, expired: () => emit('auth', 'onExpired') })
  const session = new AccountSession({
    api,
    credentials,
    keyStoreReady: keyStore.ready,
    ...signedInServices,
  })

  const copy = appInfo(shell.app.info, file('install-id'), clock.now())
  const identity = () => ({ ...copy, commands: services.appCommands !== undefined })
  const lease = new AutomationLeaseManager({
    clock,
    label: line.asInstalled ? hostname() : `${hostname()} (개발)`,
    claim: (...computer) => api.claimAutomationLease(...computer, identity()),
    async heartbeat(...computer) {
      const reply = await api.heartbeatAutomationLease(...computer, line.asInstalled, identity())
      if (reply.commands?.length) services.appCommands?.run(reply.commands)
      return reply
    },
    release: (deviceId) => api.releaseAutomationLease(deviceId),
  })

  const settingsSync = new SettingsSyncEngine({
    api,
    settings,
    automationOwner: () => lease.automationOwner(),
    file: file('settings-sync.json'),
    clock,
  })
  settings.onSharedChange(settingsSync.onLocalChange)
  lease.onChanged((status) => {
    emit('automation', 'onChanged', status)
    // Only the computer with the automatic work hands in the account's first settings.
    if (settingsSync.snapshot().version === 0) void settingsSync.triggerSync()
  })
  return { api, credentials, session, settings, lease, settingsSync }
}
