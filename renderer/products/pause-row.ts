import type { AppSettings } from '../../shared/account/settings-record'
import { isFilled, isPaused } from '../../shared/products/keeping/fill'
import { entryOf } from '../../shared/stores/per-store'
import { button, element } from '../ui/elements'
import { follow } from '../ui/follow'

/** Stops and continues what is registered in a store by itself, without forgetting its target. */
export function pauseRow(storeId: string, isShown: () => boolean) {
  const row = element('div', undefined, 'fill-row')
  row.hidden = true

  function draw(settings: AppSettings) {
    const paused = isPaused(settings, storeId)
    const filled = isFilled(settings, storeId)
    // The pause stops the exchange of old products too, and it must be possible to end it.
    const rotates = entryOf(settings.autoRotateStores, storeId)?.enabled === true
    row.hidden = !filled && !(paused && rotates)
    const state = paused ? '자동 채우기 · 일시 중지됨' : '자동 채우기 · 켜짐'
    const change = button(paused ? '다시 시작' : '일시 중지', () => turn(change, !paused))
    row.replaceChildren(element('span', state, paused ? 'warning' : 'muted'), change)
  }

  async function turn(control: HTMLButtonElement, paused: boolean) {
    control.disabled = true
    const answer = await save(paused).catch(() => undefined)
    control.disabled = false
    row.querySelector('.error')?.remove()
    if (!answer?.ok) {
      const reason = answer?.error.message ?? '요청을 처리하지 못했습니다. 다시 시도하세요.'
      row.append(element('span', reason, 'error'))
    } else if (isShown()) draw(answer.data)
  }

  async function save(paused: boolean) {
    // The map is written whole, so it must be the newest one.
    const read = await kovela.app.getSettings()
    return read.ok
      ? kovela.app.setSettings({ autoFillPaused: { ...read.data.autoFillPaused, [storeId]: paused } })
      : read
  }

  const end = follow({
    listen: kovela.app.onSettingsUpdated,
    read: kovela.app.getSettings,
    take(settings) {
      if (isShown()) draw(settings)
      else end()
    },
  })
  return { row, end }
}
