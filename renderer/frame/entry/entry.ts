import { migrateAppSettings } from '../../../shared/account/app-settings'
import type { KovelaUser } from '../../../shared/account/user'
import { MINUTE, SECOND } from '../../../shared/base/time'
import { ask } from '../../ui/bridge'
import { closeAllDialogs } from '../../ui/dialogs/dialogs'
import { button, element } from '../../ui/elements'
import { applyTheme } from '../../ui/theme'
import { renderHome } from '../home'
import type { HomeScreens } from '../home-parts'
import { signInForm } from './sign-in'
import { signUpForm } from './sign-up'
import { noticeLine, panel } from './entry-panel'

const RESTORE_RETRIES = 24
const RETRY_MS = 5 * SECOND
/**
 * After those retries, and after a refusal. The main process tries as often, and the seller must not read for long that
 * nothing can be reached while it works again.
 */
const LATER_RETRY_MS = MINUTE

/** Shows the screen that fits: the check of the session, the sign-in form, the sign-up form or the home. */
export function startPage(root: HTMLElement, screens: HomeScreens): void {
  /** Raised with every screen: answers that an older screen requested are dropped. */
  let screen = 0
  let leaveHome: (() => void) | undefined
  const settings = migrateAppSettings()

  /** Returns a test that turns false when another screen follows. */
  function nextScreen() {
    leaveHome?.()
    leaveHome = undefined
    closeAllDialogs()
    const own = ++screen
    return () => own === screen
  }

  /** `ended`: what the sign-in form says when the session has ended for good. */
  async function boot(attempt = 0, ended = '') {
    const isCurrent = nextScreen()
    const waiting = attempt > 0 ? '서버에 다시 연결하는 중…' : '세션 확인 중…'
    root.replaceChildren(panel('코벨라', waiting))
    const stored = await ask(kovela.app.getSettings())
    if (!isCurrent()) return
    if (stored.ok) Object.assign(settings, stored.data)
    applyTheme(settings.theme)
    const restored = await ask(kovela.auth.restore())
    if (!isCurrent()) return
    if (restored.ok) {
      if (restored.data) showHome(restored.data)
      else showLogin(ended)
      return
    }
    const { code, message } = restored.error
    const unreachable = code === 'NETWORK'
    const retries = unreachable && attempt < RESTORE_RETRIES
    const failure = panel('코벨라')
    failure.append(noticeLine(message))
    if (retries) failure.append(element('p', '네트워크가 연결되면 자동으로 다시 시도합니다', 'muted'))
    const retry = button('다시 시도', () => boot(0, ended))
    retry.className = 'filled'
    failure.append(retry)
    root.replaceChildren(failure)
    retry.focus()
    onlineOrLater(retries ? RETRY_MS : LATER_RETRY_MS, () => isCurrent() && void boot(attempt + 1, ended))
  }

  function showLogin(message = '', initialEmail = '') {
    const isCurrent = nextScreen()
    signInForm(root, { message, initialEmail, isCurrent, onSignedIn: showHome, onSignUp: showSignUp })
  }

  function showSignUp() {
    const isCurrent = nextScreen()
    signUpForm(root, { isCurrent, onSignedUp: showHome, onSignIn: showLogin })
  }

  function showHome(user: KovelaUser, warning = '') {
    const isCurrent = nextScreen()
    leaveHome = renderHome(root, { user, settings, isCurrent, signOut, warning }, screens)
  }

  async function signOut() {
    // The home stays visible until the answer arrives, but has ended already.
    const isCurrent = nextScreen()
    const answer = await ask(kovela.auth.signOut())
    if (isCurrent()) showLogin(answer.ok ? '' : answer.error.message)
  }

  // Also while nobody is signed in: whoever comes next must not see the last seller's settings, nor save them as theirs.
  kovela.app.onSettingsUpdated((next) => void Object.assign(settings, next))
  // The backend may only have been away when the session was to be renewed.
  kovela.auth.onExpired(() => void boot(0, '세션이 만료되었습니다. 다시 로그인해 주세요.'))
  void boot()
}

/** Runs the work once: when the network is back, or after a while. */
function onlineOrLater(milliseconds: number, work: () => void) {
  const run = () => {
    removeEventListener('online', run)
    clearTimeout(timer)
    work()
  }
  const timer = setTimeout(run, milliseconds)
  addEventListener('online', run)
}
