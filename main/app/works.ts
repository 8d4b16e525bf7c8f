import type { Shell } from '../../platform/shell'
import type { Works } from '../../shared/bridge-contract'
import type { AccountSession } from '../account/account-session'
import { notBuilt } from './not-built'

/** What the main process does for each request of the page. */
export function worksOf({ shell, session }: { shell: Shell; session: AccountSession }): Works {
  return {
    ...notBuilt,
    auth: {
      restore: () => session.restore(),
      savedCredential: () => session.savedCredential(),
      signIn: (...account) => session.signIn(...account),
      signUp: (...account) => session.signUp(...account),
      signOut: () => session.signOut(),
      profile: () => session.profile(),
      updateProfile: (patch) => session.updateProfile(patch),
      changePassword: (request) => session.changePassword(request),
    },
    app: {
      ...notBuilt.app,
      copyText: (text) => shell.clipboard.writeText(text),
    },
  }
}
