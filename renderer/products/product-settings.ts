import type { AppSettings } from '../../shared/account/settings-record'
import { isFilled, isPaused } from '../../shared/products/keeping/fill'
import { entryOf } from '../../shared/stores/per-store'
import type { StoreSettingsView } from '../../shared/stores/store-record'
import { missingRegisterSettings } from '../../shared/products/register-settings'
import { dataOf } from '../ui/bridge'
import { modal } from '../ui/dialogs/work-dialog'
import { element } from '../ui/elements'
import { figure } from '../ui/formats'
import { productForm, type ProductForm } from './product-form'
import {
  type FillInputs,
  fillInputs,
  newestRates,
  type ProductDraft,
  type RotateInputs,
  rotateInputs,
  switchedOn,
} from './product-settings-draft'
import type { CardStore } from './registration-card'
import { line } from './run-output'

export interface ProductSettings {
  section: HTMLElement
  unsaved: () => boolean
  /** Opens the section and leads to the first required field that is empty. */
  focusMissing: () => void
  end: () => void
}

/**
 * The settings with which products are registered in a store, and what is registered and exchanged there by itself.
 * `tellMissing` is told the labels of the required settings that are empty.
 */
export function productSettings(
  { storeId, title, marketplaceType: market }: CardStore,
  isShown: () => boolean,
  tellMissing: (labels: string[]) => void,
): ProductSettings {
  let view: StoreSettingsView | undefined
  let saved = { fill: fillInputs(market), rotate: rotateInputs() }
  let paused = false
  let form: ProductForm | undefined
  let loading = false

  const section = element('details', undefined, 'product-settings')
  const badges = element('span', undefined, 'badges')
  const status = element('span', undefined, 'muted')
  status.role = 'status'
  const summary = element('summary')
  summary.append(element('h2', '상품 등록 설정'), badges, status)
  const body = element('div')
  section.append(summary, body)
  // After a failure, opening the section tries again.
  summary.addEventListener('click', () => {
    if (!section.open && form === undefined && !loading) void load()
  })

  function say(text: string, failed = false) {
    status.textContent = text
    status.className = failed ? 'error' : 'muted'
  }

  async function load() {
    loading = true
    say('')
    body.replaceChildren(line('설정을 불러오는 중…'))
    try {
      view = await dataOf(kovela.stores.getSettings(storeId))
      await draw()
    } catch (error) {
      if (!isShown()) return
      const message = messageOf(error, '설정을 불러오지 못했습니다.')
      say(message, true)
      body.replaceChildren(line(message, 'error'))
      section.open = true
    } finally {
      loading = false
    }
  }

  async function draw() {
    const settings = await dataOf(kovela.app.getSettings())
    if (view === undefined || !isShown()) return
    takeSettings(settings)
    form = productForm({ market, view, ...saved }, { save: askToSave, revert, history: readHistory })
    body.replaceChildren(form.element)
    const missing = missingRegisterSettings(view)
    if (missing.length > 0) section.open = true
    tellMissing(missing)
  }

  function takeSettings(settings: AppSettings) {
    const { autoFillStores, autoRotateStores } = settings
    saved = {
      fill: fillInputs(market, entryOf(autoFillStores, storeId)),
      rotate: rotateInputs(entryOf(autoRotateStores, storeId)),
    }
    paused = isPaused(settings, storeId)
    badges.replaceChildren(...badgesOf(saved.fill, saved.rotate, paused))
  }

  async function revert() {
    try {
      await draw()
      say('')
    } catch (error) {
      form?.tellFailure(messageOf(error, '설정을 불러오지 못했습니다.'))
    }
  }

  const readHistory = () => dataOf(kovela.productRotate.get(storeId))

  /** What begins to buy time and places by itself is told in so many words first. */
  function askToSave(draft: ProductDraft) {
    const asked = switchedOn(draft, { market, ...saved })
    if (asked.notices.length === 0) {
      void save(draft)
      return
    }
    const dialog = modal(asked.title, { meta: title })
    dialog.body.append(...asked.notices.map((notice) => element('p', notice)))
    dialog.submit('켜고 저장', () => {
      dialog.close()
      void save(draft)
    })
  }

  async function save(draft: ProductDraft) {
    const own = form
    if (own === undefined || own.isLocked()) return
    own.lock(true)
    say('저장 중…')
    let failure: string | undefined
    try {
      if (draft.fill ?? draft.rotate) await saveAutomations(draft)
      if (Object.keys(draft.store).length > 0) await saveStore(draft)
      if (isShown()) say('저장됨')
    } catch (error) {
      failure = messageOf(error, '저장하지 못했습니다. 다시 시도하세요.')
    }
    own.lock(false)
    if (failure === undefined) return
    say('')
    own.tellFailure(failure)
  }

  async function saveAutomations({ fill, rotate }: ProductDraft) {
    // These maps are written whole, so they must be the newest ones.
    const now = await dataOf(kovela.app.getSettings())
    const { autoFillStores, autoRotateStores, autoFillPaused } = now
    /** Somebody may have switched it elsewhere while the seller typed a number here. */
    const withSwitch = <Entry extends { enabled: boolean }>(typed: Entry, before: boolean, now?: Entry) =>
      typed.enabled === before ? { ...typed, enabled: now?.enabled ?? typed.enabled } : typed
    const [nextFill, nextRotate] = [
      fill && withSwitch(fill, saved.fill.enabled, entryOf(autoFillStores, storeId)),
      rotate && withSwitch(rotate, saved.rotate.enabled, entryOf(autoRotateStores, storeId)),
    ]
    // Whoever switches it on expects it to work, and has forgotten the pause.
    const endsPause = nextFill?.enabled && !isFilled(now, storeId) && isPaused(now, storeId)
    const settings = await dataOf(
      kovela.app.setSettings({
        ...(endsPause && { autoFillPaused: { ...autoFillPaused, [storeId]: false } }),
        ...(nextFill && { autoFillStores: { ...autoFillStores, [storeId]: nextFill } }),
        ...(nextRotate && { autoRotateStores: { ...autoRotateStores, [storeId]: nextRotate } }),
      }),
    )
    if (!isShown()) return
    takeSettings(settings)
    form?.takeAutomations(saved, rotate !== undefined)
  }

  async function saveStore({ store }: ProductDraft) {
    const patch = { ...store }
    // The rates are written together, so the others must be the newest ones.
    if (store.priceRates) {
      const { priceRates } = await dataOf(kovela.stores.getSettings(storeId))
      patch.priceRates = newestRates(store.priceRates, view?.priceRates, priceRates)
    }
    const answered = await dataOf(kovela.stores.saveSettings(storeId, patch))
    if (!isShown()) return
    view = answered
    form?.takeStore(answered)
    tellMissing(missingRegisterSettings(answered))
  }

  /**
   * The seller may switch them off on another computer. Otherwise the next change here would switch them on again
   * without a question.
   */
  const end = kovela.app.onSettingsUpdated((settings) => {
    if (!isShown() || form === undefined || form.isLocked() || form.changesAutomations()) return
    const before = JSON.stringify([saved, paused])
    takeSettings(settings)
    if (JSON.stringify([saved, paused]) !== before) form.takeAutomations(saved, true)
  })

  // A leftover: whether the section is open is not remembered.
  localStorage.removeItem('products.settingsOpen')
  void load()
  return {
    section,
    unsaved: () => form?.hasChanges() === true,
    end,
    focusMissing() {
      section.open = true
      const blank = form?.firstBlank()
      ;(blank ?? section).scrollIntoView({ block: blank ? 'center' : 'start', behavior: 'smooth' })
      blank?.focus({ preventScroll: true })
    },
  }
}

const messageOf = (error: unknown, otherwise: string) =>
  (error instanceof Error && error.message) || otherwise

/** What happens by itself, for a glance at the closed section. */
function badgesOf(fill: FillInputs, rotate: RotateInputs, paused: boolean): HTMLElement[] {
  const target = fill.mode === 'limit' ? '센터 한도까지' : `목표 ${figure(Number(fill.count))}개`
  const exchange = `${rotate.days}일마다 ${figure(Number(rotate.count))}개`
  return [
    ['자동 채우기', fill.enabled, target] as const,
    ['정기 교체', rotate.enabled, exchange] as const,
  ].map(([name, isOn, text]) => {
    const badge = element('span', `${name} ${!isOn ? '꺼짐' : paused ? '일시 중지됨' : text}`, 'chip')
    if (isOn) badge.dataset.tone = paused ? 'warning' : 'success'
    return badge
  })
}
