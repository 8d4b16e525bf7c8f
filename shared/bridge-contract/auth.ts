import { call, event, flag, record, text } from './define'

export const auth = {
  restore: call<() => unknown>([]),
  savedCredential: call<() => unknown>([]),
  signIn: call<(email: string, password: string, remember: boolean) => unknown>([text, text, flag]),
  signUp: call<
    (email: string, password: string, name: string, phoneNumber: string, remember: boolean) => unknown
  >([text, text, text, text, flag]),
  signOut: call<() => void>([]),
  profile: call<() => unknown>([]),
  updateProfile: call<(patch: Record<string, unknown>) => unknown>([record]),
  changePassword: call<(request: Record<string, unknown>) => unknown>([record]),
  onExpired: event('auth:expired'),
}
