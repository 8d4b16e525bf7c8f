/** The signed-in user as the backend returns it. It may have more fields, which we do not use. */
export interface KovelaUser {
  userId: string
  email: string
  name: string
  phoneNumber: string
}

export interface SignInResult {
  user: KovelaUser
  credentialSaved: boolean
  /** Only when the account could not be remembered or forgotten. */
  credentialWarning?: string
}

export interface SavedAccount {
  email: string
  password: string
}

export interface PasswordChange {
  currentPassword: string
  newPassword: string
}
