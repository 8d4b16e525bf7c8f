import { call, event, flag, record, text } from './define'
import type { KovelaUser, PasswordChange, SavedAccount, SignInResult } from '../account/user'

const passwordChange = (value: unknown): value is PasswordChange =>
  record(value) && text(value.currentPassword) && text(value.newPassword)

export const auth = {
  restore: call<() => KovelaUser | undefined>([]),
  savedCredential: call<() => SavedAccount | undefined>([]),
  signIn: call<(email: string, password: string, remember: boolean) => SignInResult>([text, text, flag]),
  signUp: call<
    (email: string, password: string, name: string, phoneNumber: string, remember: boolean) => SignInResult
  >([text, text, text, text, flag]),
  signOut: call<() => void>([]),
  profile: call<() => KovelaUser>([]),
  updateProfile: call<(patch: Record<string, unknown>) => KovelaUser>([record]),
  changePassword: call<(request: PasswordChange) => { credentialWarning?: string }>([passwordChange]),
  onExpired: event('auth:expired'),
}
