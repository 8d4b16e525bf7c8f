import type { StoreSettings } from '../../shared/bridge-contract/stores'
import type { LoginStatus } from '../../shared/market/login'
import type { SetupStepId } from '../frame/home-parts'
import { settingsSection } from '../frame/settings-section'
import { element } from '../ui/elements'
import { appendSmartstoreConnection } from './connection'
import { revealSetupTarget } from './reveal-setup'
import { storeTitle } from './store-title'

/** What the settings of one store report to the page. Nothing in them needs saving yet. */
export interface StoreSettingsPage {
  isCurrent: () => boolean
  onStatus: (status: LoginStatus) => void
  /** Takes the number of unsaved edits. */
  onChanges: (count: number) => void
  /** Draws the settings anew. */
  onSaved: (saved: StoreSettings) => void
  /** Takes the labels of the settings that are still empty. */
  onMissingInfo: (missing: string[]) => void
}

/**
 * Draws the settings of one store. `reveal` leads to the place of a set-up step, `actions` takes buttons for the whole
 * store.
 */
export function renderStoreSettings(
  pane: HTMLElement,
  saved: StoreSettings,
  { isCurrent, onStatus }: StoreSettingsPage,
): { reveal: (step: SetupStepId) => void; actions: HTMLElement } {
  const account = element('div')
  const title = storeTitle(saved, {
    showConnection: () => reveal('login'),
    recheck: () => connection.recheck(),
    logIn: () => connection.logIn(),
  })
  const connection = appendSmartstoreConnection(account, saved, isCurrent, (status) => {
    title.showStatus(status)
    onStatus(status)
  })
  const later = settingsSection('오너클랜·배송', element('p', '아직 준비 중인 화면입니다.', 'muted'))
  later.tabIndex = -1
  const sections = element('div')
  sections.append(settingsSection('계정 연동', account), later)
  pane.replaceChildren(title.line, title.banner, sections)

  function reveal(step: SetupStepId) {
    if (step === 'login') {
      revealSetupTarget(account, account.querySelector<HTMLElement>('button:enabled') ?? undefined)
    } else revealSetupTarget(later)
  }
  return { reveal, actions: title.actions }
}
