import { verifyLogin } from '../ownerclan/login'
import { OwnerclanVerification } from '../ownerclan/verification'
import type { AppContext } from './app-context'

export type Ownerclan = ReturnType<typeof openOwnerclan>

/** The supplier. */
export function openOwnerclan({ clock, file, http }: AppContext) {
  return {
    verification: new OwnerclanVerification({ file: file('ownerclan-verification.json'), clock }),
    verifyLogin: (userName: string, password: string) => verifyLogin(http, userName, password),
    registerPartner() {},
  }
}
