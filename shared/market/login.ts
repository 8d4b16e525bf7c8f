export type LoginState = 'logged-in' | 'logged-out' | 'wrong-account' | 'error'

export interface LoginStatus {
  state: LoginState
  message?: string
  sessionLabel?: string
  /** A login without a person has ended before it had sent anything, so it may be tried again. */
  unsent?: true
}

/** What a page shows according to its address: a login form, a second factor, or the marketplace itself. */
export type LoginScreen = 'login' | 'two-factor' | 'app'

/** The result of adding an account. Each marketplace adds the shops that the account may connect. */
export interface AccountLoginResult {
  slotKey: string
  /** Another slot is already logged in to the same account. */
  alreadyLoggedIn: boolean
}

export interface LoginWindowState {
  slotId: string
  storeId?: string
  twoFactor: boolean
  /** The saved password was sent, and the form is there again. */
  wrongPassword: boolean
}
