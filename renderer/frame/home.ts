/*
 * Puts together what a signed-in seller works in and hands back the function that ends it. The
 * parts get one shared `Home` object, through which they reach the data, the settings, the pages
 * and the places for their elements. Data flows from `HomeData` to the parts that listen to it,
 * and requests go out through `ask`, with refusals shown in the notice line. The order of building
 * matters: `Home` refers to parts that are made after it, and the listeners are in place before
 * the data starts.
 */
import type { IpcResult } from '../../shared/bridge-contract'
import type { AppSettings } from '../../shared/account/settings-record'
import type { KovelaUser } from '../../shared/account/user'
import { ask } from '../ui/bridge'
import { isDialogOpen } from '../ui/dialogs/dialogs'
import { element } from '../ui/elements'
import { applyTheme } from '../ui/theme'
import { firstRun } from './first-run'
import { HomeData } from './home-data'
import type { Home, HomePart, HomeScreens } from './home-parts'
import { pageTitles } from './nav-config'
import { Pages } from './pages'
import { listenForShortcuts } from './shortcuts'
import { sideMenu } from './side-menu'
import { statusBar } from './status-bar'
import { topBar } from './top-bar'
import { versionCard } from './version-card'

/**
 * The home is hidden until the first answers have filled it, but no longer than this. Otherwise its parts would jump.
 */
const FILLING_MS = 100

interface Session {
  user: KovelaUser
  settings: AppSettings
  isCurrent: () => boolean
  signOut: () => void
  /** Shown from the start. */
  warning: string
}

/** Builds everything that a signed-in seller works in. Returns the function that ends it. */
export function renderHome(root: HTMLElement, session: Session, screens: HomeScreens): () => void {
  const { user, settings, isCurrent, signOut, warning } = session
  const data = new HomeData(user, settings)
  const notice = element('p', warning, 'notice-line alert')
  notice.role = 'alert'
  const say = (message: string) => (notice.textContent = message)
  /** What the seller's last own request was refused with. It has to go when the next one succeeds. */
  let refusal = ''
  // Clears the notice only while it still shows the last refusal. If a save was refused and
  // another message has replaced the reason since, the next success leaves that message alone.
  const tell = (answer: IpcResult) => {
    if (answer.ok && notice.textContent === refusal) say('')
    if (!answer.ok) say((refusal = answer.error.message))
  }
  const sheet = element('div', undefined, 'sheet')
  const desk = element('div', undefined, 'desk')
  const workspace = element('div', undefined, 'workspace')

  const drawers: HTMLElement[] = []

  // The arrow functions name `menu`, `bar`, `status` and `pages`, which are declared further down.
  // Calling one of them before its constant is set would throw, so nothing may use them while this
  // object is being built.
  const home: Home = {
    isCurrent,
    settings,
    saveSettings,
    data,
    version: versionCard(isCurrent, (state) => status.showVersion(state)),
    currentPage: () => pages.current,
    mayCover: () =>
      !isDialogOpen() && !isTyping() && !pages.staysClear && drawers.every(({ hidden }) => hidden),
    go: (page, wanted) => pages.go(page, wanted),
    collect,
    say,
    bar: { add: (...controls) => bar.add(...controls) },
    banner: { add: (...parts) => workspace.before(...parts) },
    strip: { add: (...parts) => menu.tabs.before(...parts) },
    side: { add: (...parts) => desk.append(...parts) },
    drawers: {
      // Remembered as well as appended, because `mayCover` looks through this list for a drawer
      // that is open.
      add(...parts) {
        drawers.push(...parts)
        workspace.append(...parts)
      },
    },
  }
  const menu = sideMenu(home, (folded) => root.classList.toggle('menu-folded', folded))
  const bar = topBar(home, menu.toggle, signOut)
  const status = statusBar(home)
  sheet.append(menu.tabs)
  desk.append(sheet)
  workspace.append(menu.element, desk)
  root.replaceChildren(bar.element, workspace, status.element, notice)

  const parts: HomePart[] = []
  const pages = new Pages(home, screens, (page) => {
    bar.title.textContent = pageTitles[page]
    menu.showPage(page)
    for (const part of parts) part.pageShown?.()
  })
  sheet.append(...pages.all.map(({ panel }) => panel))
  parts.push(menu, bar, status, ...pages.all, ...screens.parts.map((make) => make(home)))
  for (const part of parts) data.listen(part)
  // Comes after the parts are collected, so that they hear of the first page through `pageShown`
  // too.
  pages.go('orders')
  const { filled, listed, end } = data.start(isCurrent, say)
  void showWhenFilled(root, filled)
  void firstRun(home, listed)

  async function collect() {
    if (data.orders?.running) return
    const answer = await ask(kovela.orders.refresh())
    // The session may have ended during the wait, and its notice must then stay untouched.
    if (isCurrent()) tell(answer)
  }

  async function saveSettings(change: Partial<AppSettings>) {
    const answer = await ask(kovela.app.setSettings(change))
    if (!isCurrent()) return false
    tell(answer)
    if (answer.ok) {
      data.takeSettings(answer.data)
      // Reads the shared settings and not the answer, so `takeSettings` has to run first.
      applyTheme(settings.theme)
    }
    return answer.ok
  }

  const ends = [
    end,
    listenForShortcuts({ go: pages.enter, toggleMenu: menu.toggleNavigation, forward: pages.keydown }),
    kovela.app.onNavigate((place) => {
      // Any place but the inquiries is taken as a filter of the orders: 'new' opens the orders
      // page with the filter 'new'.
      if (place === 'inquiries') home.go(place)
      else home.go('orders', { filter: place })
    }),
    home.version.end,
    () => pages.end(),
    ...parts.map((part) => () => part.end?.()),
    () => root.classList.remove('filling'),
  ]
  return () => {
    for (const stop of ends) stop()
  }
}

const isTyping = () => document.activeElement?.matches('input, select, textarea') === true

async function showWhenFilled(root: HTMLElement, filled: Promise<unknown>) {
  root.classList.add('filling')
  // Whichever comes first ends the wait. Slow answers still fill the home later, in plain view.
  await Promise.race([filled, new Promise((resolve) => setTimeout(resolve, FILLING_MS))])
  root.classList.remove('filling')
}
