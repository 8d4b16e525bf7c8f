import { hanaToss, tossStore } from '../../../../stand-ins/seed'
import { logInAtCenter, renewedAlone } from '../../center-login'
import type { Step } from '../step'

export const tossSteps: readonly Step[] = [
  {
    name: 'toss-logged-in',
    async run(demo) {
      await logInAtCenter(demo.application, tossStore, hanaToss.email, hanaToss.password)
      demo.standIns.toss.logOut(hanaToss.email)
      return renewedAlone(demo, tossStore)
    },
  },
]
