export type LoginState = 'logged-in' | 'logged-out' | 'wrong-account' | 'error'

export interface LoginStatus {
  state: LoginState
  message?: string
  sessionLabel?: string
}

/** What the address of a page shows: a login form, a second factor, or the marketplace itself. */
export type LoginScreen = 'login' | 'two-factor' | 'app'

/** How adding an account has ended. Each marketplace tells along with it what the account may connect. */
export interface AccountLoginResult {
  slotKey: string
  /** Another slot already held this very account. */
  alreadyLoggedIn: boolean
}

export interface LoginWindowState {
  slotId: string
  storeId?: string
  twoFactor: boolean
}
