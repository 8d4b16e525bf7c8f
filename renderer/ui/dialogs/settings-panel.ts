import { isDialogOpen, onVeilClick, openDialog } from './dialogs'
import { button, element } from '../elements'
import { icon } from '../icons'
import { findTagged, focusedTag } from '../repaint'
import { toast } from './toast'

interface PanelOptions {
  wide?: boolean
  /** Shown beside the title, so that it stays visible while the body scrolls. */
  control?: HTMLElement
}

/** A drawer of settings. Each change is saved at once; there is no save button. */
interface SettingsPanel {
  body: HTMLElement
  dialog: HTMLDialogElement
  open: () => void
  close: () => void
  refresh: () => void
  /**
   * Runs one save with the body locked. `operation` returns false when nothing was changed; the message of an error is
   * shown. `settled` then redraws the body, and the control with the same tag gets the focus back.
   */
  save: (operation: () => Promise<unknown>, settled: () => void) => Promise<void>
  destroy: () => void
}

type Lockable = HTMLInputElement | HTMLButtonElement | HTMLSelectElement

/** Puts the drawer's "설정" button into `header`. `onOpen` fills the body; the message of an error is shown. */
export function settingsPanel(
  header: HTMLElement,
  title: string,
  onOpen: () => Promise<unknown>,
  { wide = false, control }: PanelOptions = {},
): SettingsPanel {
  const dialog = element('dialog', undefined, wide ? 'drawer wide' : 'drawer')
  dialog.ariaLabel = title
  const heading = element('header')
  const status = element('p', undefined, 'panel-status')
  status.role = 'status'
  const dismiss = button('×', close)
  dismiss.className = 'quiet dismiss'
  dismiss.ariaLabel = '설정 닫기'
  heading.append(element('h2', title), ...(control ? [control] : []), status, dismiss)
  const body = element('div', undefined, 'drawer-body scroll')
  /** Stands in the body until that is filled for the first time. */
  const waiting = element('div')
  body.append(waiting)
  dialog.append(heading, body)

  const trigger = button('', open)
  trigger.className = 'quiet'
  trigger.append(icon('settings'), '설정')
  trigger.ariaHasPopup = 'dialog'
  trigger.ariaLabel = title
  trigger.ariaExpanded = 'false'
  header.append(trigger)
  document.body.append(dialog)

  let busy = false
  const say = (text: string, failed = false) => {
    status.textContent = text
    status.classList.toggle('error', failed)
  }

  function refresh() {
    say('')
    waiting.replaceChildren(element('p', '설정을 불러오는 중…', 'muted'))
    onOpen().catch((error: unknown) => {
      say(messageOf(error, '설정을 불러오지 못했습니다.'), true)
      waiting.replaceChildren(button('다시 시도', refresh))
    })
  }

  function open() {
    if (dialog.open) return
    trigger.ariaExpanded = 'true'
    openDialog(dialog)
    dismiss.focus()
    refresh()
  }

  function close() {
    dialog.close()
  }

  dialog.addEventListener('close', () => {
    trigger.ariaExpanded = 'false'
    if (trigger.isConnected && trigger.checkVisibility() && !isDialogOpen()) trigger.focus()
  })
  dialog.addEventListener('keydown', (event) => {
    if (event.key === 'Tab') keepFocusInside(event, dialog, dismiss)
  })
  onVeilClick(dialog, close)

  return {
    body,
    dialog,
    open,
    close,
    refresh,
    async save(operation, settled) {
      if (busy) return
      busy = true
      const name = focusedTag(body)
      const controls = [...body.querySelectorAll<Lockable>('input, button, select')]
      const disabled = controls.map((one) => one.disabled)
      for (const one of controls) one.disabled = true
      // The body may be drawn anew meanwhile, and what is changed there would not be saved.
      body.inert = true
      say('저장 중…')
      try {
        say((await operation()) === false ? '' : '저장됨')
      } catch (error) {
        const message = messageOf(error, '저장하지 못했습니다. 다시 시도하세요.')
        say(message, true)
        // The seller has closed the drawer and believes that it was saved.
        if (!dialog.open && dialog.isConnected) toast({ ok: false, error: { code: 'NOT_SAVED', message } })
      }
      busy = body.inert = false
      for (const [index, one] of controls.entries()) one.disabled = disabled[index] ?? false
      settled()
      if (dialog.open && name !== undefined) findTagged(body, name)?.focus()
    },
    destroy() {
      dialog.close()
      dialog.remove()
      trigger.remove()
    },
  }
}

const messageOf = (error: unknown, otherwise: string) =>
  error instanceof Error && error.message ? error.message : otherwise

const focusable =
  ':is(button, input, select, textarea):not(:disabled), a[href], [tabindex]:not([tabindex="-1"], :disabled)'

function keepFocusInside(event: KeyboardEvent, panel: Element, fallback: HTMLElement) {
  const controls = [...panel.querySelectorAll<HTMLElement>(focusable)].filter((one) => one.checkVisibility())
  const [first, last] = event.shiftKey ? [controls.at(-1), controls[0]] : [controls[0], controls.at(-1)]
  if (first !== undefined && document.activeElement !== last) return
  event.preventDefault()
  ;(first ?? fallback).focus()
}
