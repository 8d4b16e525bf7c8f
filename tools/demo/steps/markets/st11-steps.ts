/*
 * Logs in to the 11번가 store, ends that login from the marketplace's side and returns what
 * renewedAlone finds, leaving the store ready for the steps that need it.
 */
import { hanaSt11, st11Store } from '../../../../stand-ins/seed'
import { logInAtCenter, renewedAlone } from '../../center-login'
import type { Step } from '../step'

export const st11Steps: readonly Step[] = [
  {
    name: 'st11-logged-in',
    async run(demo) {
      const { loginId, password } = hanaSt11
      await logInAtCenter(demo.application, st11Store, loginId, password)
      demo.standIns.st11.login.events.get('login-ends')?.run({ loginId })
      return renewedAlone(demo, st11Store)
    },
  },
]
