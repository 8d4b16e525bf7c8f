import type { NotifyLevel } from '../../../shared/account/settings-record'
import { phoneStorePatches, phoneView } from '../../../shared/stores/order-settings'
import type { StoreSettingsView } from '../../../shared/stores/store-record'
import { choice } from '../choice'
import { element } from '../elements'
import { tag } from '../repaint'

/*
 * What the settings of orders and of inquiries share. A store has one phone number, which gets the messages about both.
 */

const levels: readonly [level: NotifyLevel, text: string][] = [
  ['all', '모두'],
  ['important', '중요한 것만'],
  ['off', '끔'],
]

/** A line of a settings drawer: its name at the left, its control at the right. */
export function settingLine(label: string, control: HTMLElement): HTMLElement {
  const line = element('div', undefined, 'setting-line')
  line.append(element('span', label), control)
  return line
}

/** Chooses a level. `choose` saves it and draws the control anew. */
export function notificationLevelControl(
  label: string,
  key: string,
  current: NotifyLevel,
  choose: (level: NotifyLevel) => void,
): HTMLElement {
  const control = choice(label, key, levels, choose)
  control.show(current)
  return control.element
}

/** How many stores a message names that could not be saved. */
const NAMED = 3

/** Saves the number in all these stores, one after another. Those that fail are named in the error. */
export async function saveNotificationPhones(
  stores: readonly StoreSettingsView[],
  text: string,
  saveStore: (storeId: string, patch: { phoneNumber: string }) => Promise<unknown>,
): Promise<void> {
  const failures: string[] = []
  for (const [index, { storeId, patch }] of phoneStorePatches(stores, text).entries()) {
    try {
      await saveStore(storeId, patch)
    } catch (error) {
      const reason = error instanceof Error && error.message ? error.message : '저장 실패'
      failures.push(`${stores[index]?.title}: ${reason}`)
    }
  }
  if (failures.length === 0) return
  // Forty stores would fill the drawer. Which of them still have another number can be seen there.
  const more = failures.length > NAMED ? ` 외 ${failures.length - NAMED}곳` : ''
  throw new Error(`일부 스토어에 저장하지 못했습니다. ${failures.slice(0, NAMED).join(' / ')}${more}`)
}

interface PhoneParts {
  stores: readonly StoreSettingsView[]
  level: NotifyLevel
  /** KakaoTalk messages can be sent. */
  available: boolean
  save: (text: string) => void
  redraw: () => void
}

/** The phone that gets the KakaoTalk messages. */
export function notificationPhoneSettings({ stores, level, available, save, redraw }: PhoneParts) {
  const parts: HTMLElement[] = []
  const { value, mixed } = phoneView(stores)
  if (level !== 'off') {
    const field = tag(element('input'), 'phone')
    field.type = 'tel'
    field.ariaLabel = '카카오톡 받을 휴대폰 번호'
    field.autocomplete = 'off'
    field.placeholder = mixed ? '스토어마다 다름' : '010-0000-0000'
    field.value = value ?? ''
    field.disabled = stores.length === 0
    field.addEventListener('change', () => {
      if (mixed && field.value.trim() === '') redraw()
      else save(field.value)
    })
    parts.push(settingLine('받을 휴대폰 번호', field))
    if (!mixed && !value) {
      parts.push(element('p', '휴대폰 번호를 입력하면 카카오톡을 받을 수 있습니다.', 'muted small-text'))
    }
  }
  if (!available) parts.push(element('p', '카카오톡 발송은 서버 준비 후 시작됩니다.', 'muted small-text'))
  return parts
}
