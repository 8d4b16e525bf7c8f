/*
 * Keeps the inbox, the update state and the set-up steps of the stores in local variables, and
 * paints them as two counters and one drawer. Each source writes its variable and calls draw,
 * which refreshes the counters and, while the drawer is open, the list. The list is a row of keyed
 * parts, set-up cards and tasks first, notices after them. Buttons on the cards run through one
 * shared DrawerActions, whose running state feeds back into the drawing. Steps that were not shown
 * before can open the drawer without a click. The returned end function must run to detach the
 * listeners and remove the elements.
 */
import { namesOf } from '../../shared/market/marketplace'
import type { StoreSetupView } from '../../shared/stores/store-setup-record'
import { attentionCounts, needsAttention } from '../../shared/notices/attention'
import type { InboxSnapshot } from '../../shared/notices/notice-record'
import type { UpdateState } from '../../shared/notices/update-state'
import type { LocalTask } from '../../shared/tasks/task-record'
import type { Home, HomePart } from '../frame/home-parts'
import { ask } from '../ui/bridge'
import { whenFocusIsCovered } from '../ui/covered-focus'
import { isDialogOpen } from '../ui/dialogs/dialogs'
import { button, element } from '../ui/elements'
import { follow } from '../ui/follow'
import { figure } from '../ui/formats'
import { COVER_CLOSED } from '../ui/hooks'
import { icon } from '../ui/icons'
import { keyedList } from '../ui/lists/keyed-list'
import { findTagged, focusedTag, tag } from '../ui/repaint'
import { toast } from '../ui/dialogs/toast'
import { DrawerActions, type DrawerPart } from './drawer-actions'
import { noticeCard } from './notice-card'
import { goSetup } from './go-setup'
import { newSteps, remainingSteps, setupState, setupTaskCards } from './setup-tasks'
import { watchSetup } from './setup-watch'
import { isClearable, taskCard } from './task-card'

/** To-dos and notices: two buttons in the top bar, and the drawer that they open. */
export function notificationCentre(home: Home): HomePart {
  const { isCurrent } = home
  let inbox: InboxSnapshot = { notifications: [], tasks: [], count: 0 }
  let update: UpdateState | undefined
  let views: readonly StoreSetupView[] = []
  // The callback stores the shown steps outside this window. It runs only when the set really
  // changed, so marking the same steps as shown again costs no request.
  const unseen = newSteps((shown) => void ask(kovela.stores.keepShownSteps(shown)))
  let isOpen = false
  /** The tag of the control that lost the focus because it was disabled. */
  let lostFocus: string | undefined
  // Titles by store id. The market is absent for a store known only from an order snapshot, until
  // the store list has been read.
  const stores = new Map<string, { title: string; market?: string }>()
  /** Raised when a store is renamed, so that cards with its name are redrawn. */
  let renamings = 0
  const sources = new Map<string, string>()
  /** Stores that have just got an OwnerClan account. Their steps show it only after the next check. */
  const copied = new Set<string>()

  const todo = button('', () => toggle('todo'))
  const bell = button('', () => toggle('alerts'))
  todo.className = 'quiet todo-button'
  bell.className = 'quiet'
  const drawer = element('section', undefined, 'notification-centre')
  drawer.ariaLabel = '알림 센터'
  drawer.hidden = true
  const problem = element('p', undefined, 'error')
  problem.role = 'alert'
  const list = element('div', undefined, 'attention-list scroll')
  // A part has to list in shows whatever can change its look. A value that draw reads but shows
  // leaves out would stay stale on the screen.
  const showParts = keyedList<DrawerPart>(list, {
    key: ({ key }) => key,
    signature: ({ shows }) => JSON.stringify(shows),
    draw(part) {
      const card = tag(part.draw(), `card ${part.key}`)
      // Lets a script focus the card without making it a tab stop. drawList needs this when the
      // button that had the focus is gone.
      card.tabIndex = -1
      return card
    },
  })
  const actions = new DrawerActions({ isCurrent, say: (message) => (problem.textContent = message), draw })
  const refresh = button('새로고침', () => actions.run('refresh', () => kovela.notifications.refresh()))
  const close = button('닫기', leave)
  refresh.className = close.className = 'quiet'
  const head = element('header')
  head.append(element('h2', '알림 센터'), refresh, close)
  drawer.append(head, problem, list)
  home.bar.add(todo, bell)
  home.drawers.add(drawer)

  /** The drawer opens by itself for new steps, as soon as nothing is in the way. */
  function offerSteps() {
    // Read before show, which marks the open steps as shown. Asked afterwards, first would find
    // nothing to scroll to.
    const step = unseen.first()
    if (!isCurrent() || step === undefined || !home.mayCover()) return
    show(true)
    // The drawer keeps its place, which may be far from what is new.
    findTagged(list, `go:${step}`)?.closest('.attention-card')?.scrollIntoView({ block: 'nearest' })
  }

  function show(next: boolean) {
    isOpen = next
    // Opening by any route counts as showing all open steps, not just the one scrolled to.
    if (next) unseen.shown()
    // A tag left from an earlier opening must not pull the focus into the list on the next draw.
    lostFocus = undefined
    drawer.hidden = !next
    draw()
  }

  function leave() {
    show(false)
    // Hiding the drawer would drop the focus that was inside it. The bell takes it because it
    // stays visible, whereas the to-do button is hidden at zero.
    bell.focus()
  }

  function toggle(section: string) {
    show(!isOpen)
    // show has already flipped the state, so this returns after closing. Either button closes an
    // open drawer, whichever section it belongs to.
    if (!isOpen) return
    const title = findTagged(list, section)
    title?.scrollIntoView({ block: 'start' })
    title?.focus({ preventScroll: true })
    // Opening by hand also asks for a new check, so steps finished elsewhere disappear shortly
    // after.
    steps.judge()
  }

  function draw() {
    // Counts steps, not stores: one store with two open steps and another with one add three.
    const open = views.reduce((sum, view) => sum + remainingSteps(view).length, 0)
    const { tasks, alerts } = attentionCounts(inbox, open)
    showCount(todo, '할 일', tasks)
    todo.hidden = tasks === 0
    showCount(bell, '알림', alerts)
    // showCount has just replaced the children of the bell, so the icon must be put back after
    // each call.
    bell.prepend(icon('bell'))
    todo.ariaExpanded = bell.ariaExpanded = String(isOpen)
    refresh.disabled = actions.isRunning('refresh')
    if (isOpen) drawList()
  }

  function drawList() {
    // Taken before the list is repainted, because the repaint may remove or disable the focused
    // control. An earlier lost tag is carried on until its control can take the focus again.
    const place = focusedTag(list) ?? lostFocus
    const card = place === undefined ? -1 : [...list.children].findIndex((one) => findTagged(one, place))
    showParts([...taskParts(), ...noticeParts()])
    // The browser falls back to the body when the focused element goes away. If the focus is
    // anywhere else, the user has moved on and nothing is restored.
    lostFocus = place !== undefined && document.activeElement === document.body ? place : undefined
    if (lostFocus === undefined) return
    const control = findTagged(list, lostFocus)
    control?.focus({ preventScroll: true })
    // The control may still be disabled, and then the focus call did nothing. Its tag is kept, so
    // the next draw tries again.
    if (control !== undefined) return
    // What was done has no button any more. No other takes its place: the key may be pressed once more.
    lostFocus = undefined
    // The card that moved into the old position gets the focus. With the focus in card 4 of a list
    // that shrinks to indexes 0 to 3, the minimum picks 3. An index of -1 finds no element and
    // leaves the focus alone.
    const left = list.children[Math.min(card, list.children.length - 1)]
    if (left instanceof HTMLElement) left.focus({ preventScroll: true })
  }

  function taskParts(): DrawerPart[] {
    const cards = setupTaskCards(views, {
      go(view, step) {
        show(false)
        // For steps that focus nothing in the page: a login opens a window of its own.
        todo.focus()
        goSetup(home, view, step)
      },
      copyOwnerclan: (view, source) => void copyOwnerclan(view.storeId, source),
      isCopying: (storeId) => copied.has(storeId) || actions.isRunning(`copy:${storeId}`),
      sources,
    })
    const tasks = inbox.tasks.filter(needsAttention)
    const failed = tasks.filter(({ state }) => state === 'failed')
    // The empty line appears only if there are neither set-up cards nor tasks. Tasks are listed in
    // reverse of the inbox order.
    return [
      { key: 'todo', shows: '', draw: () => sectionHead('할 일', 'todo') },
      ...cards,
      ...(cards.length + tasks.length === 0 ? [emptyLine('처리할 일이 없습니다')] : []),
      ...(failed.length > 1 ? [bulkRow(failed)] : []),
      ...tasks.toReversed().map((task) => ({
        key: `task:${task.taskId}`,
        shows: [task, actions.runningFor(task.taskId), renamings],
        draw: () => taskCard(task, actions, resolveStoreLabel),
      })),
    ]
  }

  function bulkRow(failed: readonly LocalTask[]): DrawerPart {
    const ids = failed.map(({ taskId }) => taskId)
    // The two buttons can cover different tasks. With three failed tasks, one of which still needs
    // work by hand, the row offers to retry 3 and to clear 2.
    const clearable = failed.filter(isClearable).map(({ taskId }) => taskId)
    const { retry, dismiss } = kovela.notifications
    return {
      key: 'all-tasks',
      shows: [ids, clearable, actions.runningFor('-all')],
      draw() {
        const row = element('div', undefined, 'button-row in-row')
        row.append(actions.button(`모두 다시 시도 (${ids.length})`, 'retry-all', () => retry(ids)))
        if (clearable.length > 0) {
          const label = `모두 지우기 (${clearable.length})`
          row.append(actions.button(label, 'dismiss-all', () => dismiss(clearable)))
        }
        return row
      },
    }
  }

  function noticeParts(): DrawerPart[] {
    const { notifications } = inbox
    const unread = notifications.filter(({ read }) => !read).length
    return [
      {
        key: 'alerts',
        shows: [unread, actions.runningFor('read-all')],
        draw() {
          const head = sectionHead('알림', 'alerts')
          const { readAll } = kovela.notifications
          if (unread > 0) head.append(actions.button(`모두 읽음 (${unread})`, 'read-all', () => readAll()))
          // The heading has a button only while something is unread, hence the optional call.
          head.querySelector('button')?.classList.add('quiet', 'in-row')
          return head
        },
      },
      ...(notifications.length === 0 ? [emptyLine('알림이 없습니다')] : []),
      ...notifications.map((notice) => {
        const { notificationId: id, storeId } = notice
        // The restart offer belongs to the notice of the very version that is ready. With version
        // 2.1.0 ready, a notice left from 2.0.0 doesn't get it.
        const isRestart = update?.status === 'ready' && id === `app-update-ready:${update.version}`
        return {
          key: `notice:${id}`,
          shows: [notice, isRestart, actions.runningFor(id), actions.isRunning('restart'), renamings],
          draw: () => noticeCard(notice, actions, storeId && resolveStoreLabel(storeId), isRestart),
        }
      }),
    ]
  }

  async function copyOwnerclan(storeId: string, source: string) {
    await actions.run(`copy:${storeId}`, async () => {
      const answer = await ask(kovela.stores.copyOwnerclanAccount(storeId, source))
      if (!isCurrent()) return answer
      toast(answer, '오너클랜 계정을 가져와 접속을 확인했습니다.')
      if (answer.ok) {
        // The action ends before the steps are read again. This mark keeps the copy button busy in
        // between, so the account can't be copied twice. The next judged views clear it.
        copied.add(storeId)
        steps.judge()
      }
      // The toast was already given the outcome, good or bad, so the runner is told of success and
      // has no error to report a second time.
      return { ok: true, data: undefined }
    })
  }

  function resolveStoreLabel(storeId: string) {
    const store = stores.get(storeId)
    // A store that isn't known yet goes by its id. A missing market counts as naver, whose stores
    // are labelled by title alone.
    if (store === undefined) return storeId
    const { title, market = 'naver' } = store
    return market === 'naver' ? title : `${title} · ${namesOf(market).name}`
  }

  async function rememberSteps() {
    const answer = await ask(kovela.stores.shownSteps())
    // After a failed read nothing is known as shown, so open steps may be offered again.
    if (answer.ok) unseen.remember(answer.data)
  }
  const steps = watchSetup(isCurrent, rememberSteps(), (next) => {
    views = next
    copied.clear()
    unseen.take(next)
    // While the drawer is open, new steps are on view already. Marking them here makes offerSteps
    // do nothing, so the list doesn't jump under the reader. It has to come after take, which sets
    // the open steps.
    if (isOpen) unseen.shown()
    offerSteps()
    home.data.changeStores(({ storeId }) => setupState(next, storeId))
    draw()
  })

  async function readStores() {
    const answer = await ask(kovela.stores.list())
    if (!isCurrent() || !answer.ok) return
    for (const { storeId, title, marketplaceType: market } of answer.data) {
      if (storeId) stores.set(storeId, { title, market })
    }
    renamings++
    draw()
  }

  const closeFromOutside = ({ target }: PointerEvent) => {
    // The two buttons count as inside. Otherwise the press would close the drawer and the click
    // that follows would open it again.
    const inside = target instanceof Node && [drawer, todo, bell].some((part) => part.contains(target))
    if (isOpen && !inside && !isDialogOpen()) show(false)
  }
  document.addEventListener('pointerdown', closeFromOutside)
  /** Escape closes what lies on top: a dialog or menu, then the drawer, then what belongs to the page. */
  const closeByEscape = (event: KeyboardEvent) => {
    // During text composition Escape belongs to the input method, so it must not close anything
    // here.
    if (event.key !== 'Escape' || event.isComposing || !isOpen || isDialogOpen()) return
    if (document.querySelector('[popover=auto]:popover-open') !== null) return
    event.preventDefault()
    event.stopPropagation()
    // The focus goes back to the bell only if it was in the drawer. Elsewhere on the page it stays
    // put.
    if (drawer.contains(document.activeElement)) leave()
    else show(false)
  }
  // The capture phase lets this run before handlers of the page, so that stopping the event keeps
  // them from acting on the same key press. Removal needs the same flag.
  document.addEventListener('keydown', closeByEscape, true)
  addEventListener(COVER_CLOSED, offerSteps)
  const ends = [
    steps.stop,
    () => removeEventListener(COVER_CLOSED, offerSteps),
    () => document.removeEventListener('pointerdown', closeFromOutside),
    whenFocusIsCovered(drawer, () => show(false)),
    () => document.removeEventListener('keydown', closeByEscape, true),
    follow({
      listen: kovela.notifications.onUpdated,
      read: kovela.notifications.get,
      take(next) {
        inbox = next
        draw()
      },
    }),
    follow({
      listen: kovela.updates.onUpdated,
      read: kovela.updates.get,
      take(next) {
        update = next
        draw()
      },
    }),
    kovela.notifications.onOpen(() => show(true)),
    kovela.app.onSettingsUpdated(steps.judge),
    kovela.orders.onUpdated((snapshot) => {
      const renamed = snapshot.stores.filter(({ storeId, title }) => stores.get(storeId)?.title !== title)
      // The spread keeps a market that is already known. A store seen for the first time gets its
      // title only.
      for (const { storeId, title } of renamed) stores.set(storeId, { ...stores.get(storeId), title })
      if (renamed.length > 0) {
        renamings++
        draw()
      }
      steps.takeOrders(snapshot)
    }),
  ]
  void readStores()
  draw()

  return {
    pageShown: offerSteps,
    end() {
      for (const end of ends) end()
      for (const part of [drawer, todo, bell]) part.remove()
    },
  }
}

function sectionHead(text: string, name: string) {
  const line = element('div', undefined, 'section-head')
  const title = element('h3', text)
  // toggle moves the focus here by tag, which a heading accepts only with a tabindex.
  title.tabIndex = -1
  line.append(tag(title, name))
  return line
}

const emptyLine = (text: string): DrawerPart => ({
  key: text,
  shows: '',
  draw: () => element('p', text, 'empty muted'),
})

function showCount(control: HTMLButtonElement, text: string, count: number) {
  const [words, number] = [element('span', undefined, 'only-seen'), element('strong', undefined, 'only-seen')]
  words.dataset.text = text
  number.dataset.text = figure(count)
  // This drops all earlier content. The visible text sits in data attributes, so the aria label
  // below is what names the button, for instance 할 일 3건.
  control.replaceChildren(words, number)
  control.ariaLabel = `${text} ${figure(count)}건`
}
