import { namesOf } from '../../shared/market/marketplace'
import type { StoreSetupStep, StoreSetupView } from '../../shared/stores/store-setup-record'
import type { SetupStepId } from '../frame/home-parts'
import { button, element, mark } from '../ui/elements'
import { tag } from '../ui/repaint'
import type { DrawerPart } from './drawer-actions'

export const remainingSteps = ({ steps }: StoreSetupView): StoreSetupStep[] =>
  steps.filter(({ state }) => state === 'todo' || state === 'error')

/** Whether a store counts as incomplete. Its login doesn't matter: the menu shows that separately. */
export function setupState(views: readonly StoreSetupView[], storeId: string): { setupIncomplete?: boolean } {
  const steps = views.find((view) => view.storeId === storeId)?.steps
  return steps ? { setupIncomplete: steps.some(({ id, state }) => id !== 'login' && state !== 'done') } : {}
}

/** Tells which open steps the seller hasn't been shown. What could not be shown stays new. */
export function newSteps(keep: (shown: string[]) => void) {
  let open: readonly string[] = []
  let known = new Set<string>()
  const know = (next: readonly string[]) => {
    const isChanged = next.length !== known.size || next.some((key) => !known.has(key))
    known = new Set(next)
    if (isChanged) keep([...known])
  }
  return {
    /** What was shown in an earlier window. */
    remember: (shown: readonly string[]) => void (known = new Set(shown)),
    take(views: readonly StoreSetupView[]) {
      const keyOf = ({ storeId }: StoreSetupView, { id }: StoreSetupStep) => `${storeId}:${id}`
      open = views.flatMap((view) =>
        remainingSteps(view)
          // A login that could not be checked is not new, and neither is one that is found open again after that.
          .filter((step) => step.id !== 'login' || step.state !== 'error' || known.has(keyOf(view, step)))
          .map((step) => keyOf(view, step)),
      )
      const done = views.flatMap((view) =>
        view.steps.filter(({ state }) => state === 'done').map((step) => keyOf(view, step)),
      )
      // Only what is done may become new again: a step may be locked, or its store missing, for a moment. A login that is lost
      // has a row above each page, and would open the list over the orders every morning.
      const logins = done.filter((key) => key.endsWith(':login'))
      const others = done.filter((key) => !logins.includes(key))
      know([...new Set([...known, ...logins])].filter((key) => !others.includes(key)))
    },
    first: () => open.find((key) => !known.has(key)),
    shown: () => know([...new Set([...known, ...open])]),
  }
}

interface SetupActions {
  go: (view: StoreSetupView, step: SetupStepId) => void
  copyOwnerclan: (view: StoreSetupView, sourceStoreId: string) => void
  isCopying: (storeId: string) => boolean
  /** The store to copy the supplier account from, by the store that needs one. Kept while the cards are redrawn. */
  sources: Map<string, string>
}

/** One card for each store with open set-up steps. The very first step is highlighted. */
export const setupTaskCards = (views: readonly StoreSetupView[], actions: SetupActions): DrawerPart[] =>
  views
    .filter((view) => remainingSteps(view).length > 0)
    .map((view, index) => ({
      key: `setup:${view.storeId}`,
      shows: [view, index === 0, actions.isCopying(view.storeId)],
      draw() {
        const card = drawCard(view, actions)
        if (index === 0) card.querySelector('.tinted')?.classList.replace('tinted', 'filled')
        return card
      },
    }))

function drawCard(view: StoreSetupView, actions: SetupActions) {
  const { title, marketplaceType, steps } = view
  const open = remainingSteps(view)
  const locked = steps.filter(({ state }) => state === 'locked')
  const card = element('article', undefined, 'attention-card')
  const { name: market } = namesOf(marketplaceType)
  const list = element('ol', undefined, 'setup-steps')
  list.append(...open.map((step) => drawStep(view, step, actions)))
  card.append(
    element('p', `남은 설정 ${open.length + locked.length}개 · ${market}`, 'muted small-text'),
    element('h4', title),
    list,
  )
  if (locked[0]) {
    const labels = locked.map(({ label }) => label).join(', ')
    card.append(element('p', `그다음: ${labels} — ${locked[0].detail}`, 'later muted small-text'))
  }
  return card
}

function drawStep(view: StoreSetupView, { id, label, detail, state }: StoreSetupStep, actions: SetupActions) {
  const step = element('li')
  step.dataset.state = state
  const words = element('div', undefined, 'words')
  words.append(element('strong', label), element('p', detail, 'muted small-text'))
  const go = button(id === 'login' ? '로그인' : '설정하기', () => actions.go(view, id))
  go.className = 'tinted in-row'
  go.ariaLabel = `${go.textContent} — ${view.title}, ${label}`
  step.append(mark(state === 'error' ? 'error' : 'unknown'), words, tag(go, `go:${view.storeId}:${id}`))
  if (id === 'ownerclan' && view.ownerclanSources.length > 0) step.append(drawCopy(view, actions))
  return step
}

/** Offers to copy the supplier account of another store, which is known to work. */
function drawCopy(view: StoreSetupView, { copyOwnerclan, isCopying, sources }: SetupActions) {
  const { storeId, title, ownerclanSources } = view
  const line = element('div', undefined, 'copy-account in-row')
  const choice = element('select')
  choice.ariaLabel = `가져올 스토어 — ${title}`
  for (const source of ownerclanSources) {
    const option = element('option', `${source.title} (${source.userName})`)
    option.value = source.storeId
    option.selected = source.storeId === sources.get(storeId)
    choice.append(option)
  }
  // Kept from the start: when other stores join the list, the shown choice must not change.
  const keep = () => sources.set(storeId, choice.value)
  choice.addEventListener('change', keep)
  keep()
  const busy = isCopying(storeId)
  const copy = button(busy ? '접속 확인 중…' : '같은 계정 쓰기', () => copyOwnerclan(view, choice.value))
  copy.ariaLabel = `${copy.textContent} — ${title}`
  copy.disabled = choice.disabled = busy
  line.append(
    element('span', '또는', 'muted'),
    tag(choice, `source:${storeId}`),
    tag(copy, `copy:${storeId}`),
  )
  return line
}
