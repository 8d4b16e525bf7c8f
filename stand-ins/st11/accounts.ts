import { hanaSt11, saeromSt11, type St11Login } from '../seed'

/** What follows the right password. `wrong-password`: it is refused, as if its owner had changed it. */
export type LoginMode = 'ok' | 'two-factor' | 'wrong-password'

/** An account has one shop, that of its seller number. */
export interface Account extends St11Login {
  mode: LoginMode
  /** Whether the last login asked to be kept. */
  keepsLogin?: boolean
}

export const seededAccounts = (): Account[] =>
  [hanaSt11, saeromSt11].map((login) => ({ ...login, mode: 'ok' }))
