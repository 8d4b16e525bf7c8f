import type { IpcResult } from '../../../shared/bridge-contract'
import { ask } from '../bridge'
import { onVeilClick, openDialog, UNCOVERED } from './dialogs'
import { button, element } from '../elements'
import { SETTLE_MS } from '../settle'
import { toast } from './toast'
import { topDialog } from './top-dialog'

export interface DialogOptions {
  wide?: boolean
  /** A muted line under the title: the store, the order number. */
  meta?: string
  /** One line, cut when it is too long. */
  summary?: string
  /** The tooltip of the summary, when it is not the summary itself. */
  summaryTitle?: string
  /** Stays visible behind a summary that is cut. */
  summaryExtra?: string
  /** Neither Escape nor a click outside closes the dialog. */
  persistent?: boolean
  /**
   * For a dialog that opens by itself: the main buttons do nothing for so long, because a seller who is typing elsewhere
   * may press Enter just then.
   */
  settleMs?: number
}

export type Action = () => Promise<IpcResult>

export interface WorkDialog {
  dialog: HTMLDialogElement
  title: HTMLElement
  /** Above the body, which scrolls. Never locked, so that an action can be stopped from here. */
  heading: HTMLElement
  /** Locked while an action runs, including controls that are added meanwhile. */
  body: HTMLFieldSetElement
  /** The left of the footer: links and secondary buttons. */
  auxiliary: HTMLElement
  /** "취소" leaves the dialog; "닫기" once something was done, or where there is nothing to do. */
  leave: HTMLButtonElement
  /** Adds a main button. Enter presses the first one. */
  submit: (label: string, action: () => unknown, danger?: boolean) => HTMLButtonElement
  /** Does nothing while an action runs. */
  close: () => void
  /** Nothing is left to do here but to close the dialog, which Enter then does. */
  finish: () => void
  /**
   * Runs one action with the dialog locked and shows the outcome in a toast. The dialog then closes, unless it shall
   * stay open after a failure (`keepOnError`) or always (`keepOpen`).
   */
  execute: (
    action: Action,
    onSuccess?: () => void,
    success?: string,
    keepOnError?: boolean,
    keepOpen?: boolean,
  ) => Promise<void>
}

interface Pressed {
  control: HTMLButtonElement
  label: string
}

const CANCEL = '취소'
const CLOSE = '닫기'
const BUSY = '처리 중…'

let dialogs = 0

export function modal(title: string, options: DialogOptions = {}): WorkDialog {
  const dialog = element('dialog', undefined, options.wide ? 'work-dialog wide' : 'work-dialog')
  const heading = element('header')
  const name = element('h2', title)
  name.id = `dialog-${++dialogs}`
  dialog.setAttribute('aria-labelledby', name.id)
  const dismiss = button('×', close)
  dismiss.className = 'quiet dismiss'
  dismiss.ariaLabel = '닫기'
  heading.append(name, dismiss, ...headingLines(options))

  const scroll = element('div', undefined, 'dialog-scroll scroll')
  const body = element('fieldset', undefined, 'dialog-body')
  scroll.append(body)
  const footer = element('fieldset', undefined, 'dialog-footer')
  const auxiliary = element('div', undefined, 'auxiliary')
  const buttons = element('div', undefined, 'main-buttons')
  const leaveButton = button(CANCEL, close)
  buttons.append(leaveButton)
  footer.append(auxiliary, buttons)
  dialog.append(heading, scroll, footer)

  let settledAt = performance.now() + (options.settleMs ?? 0)
  let busy = false
  /** The main button that was pressed last, and its label then. */
  let pressed: Pressed | undefined
  const lock = (locked: boolean) => {
    busy = locked
    dismiss.disabled = body.disabled = footer.disabled = locked
  }

  /** The page ends with its window, and the application may end with it. What was begun would be left undone. */
  const stay = (event: BeforeUnloadEvent) => event.preventDefault()

  function close() {
    if (busy) return
    dialog.close()
    dialog.remove()
  }
  const leave = () => {
    if (!options.persistent) close()
  }

  const onKey = (event: KeyboardEvent) => {
    // While a Korean syllable is being composed, the keys belong to the input method.
    if (topDialog() !== dialog || event.isComposing) return
    if (event.key === 'Escape') {
      // Otherwise the browser closes the dialog itself: at the third press even if that was prevented before.
      consume(event)
      if (!event.repeat) leave()
    } else if (event.key === 'Enter' && !writesLines(event.target)) {
      const first = buttons.querySelector<HTMLButtonElement>('.main')
      // The key that opened the dialog may still be held down. It must not confirm anything.
      if (event.repeat) consume(event)
      else if (first !== null && !answersEnter(event.target)) {
        consume(event)
        first.click()
      }
    }
  }
  /** The second click of a double click must not decide what lay beneath the dialog that the first has closed. */
  dialog.addEventListener(UNCOVERED, () => (settledAt = performance.now() + SETTLE_MS))
  addEventListener('keydown', onKey, true)
  dialog.addEventListener('close', () => {
    removeEventListener('keydown', onKey, true)
    dialog.remove()
  })
  dialog.addEventListener('cancel', (event) => {
    if (event.target !== dialog) return
    event.preventDefault()
    leave()
  })
  onVeilClick(dialog, leave)

  document.body.append(dialog)
  openDialog(dialog)
  // The browser would focus "×", and Enter would press that instead of the main button.
  dialog.tabIndex = -1
  dialog.focus()

  return {
    dialog,
    title: name,
    heading,
    body,
    auxiliary,
    leave: leaveButton,
    submit(label, action, danger = false) {
      const made = button(label, () => {
        if (performance.now() < settledAt) return
        pressed = { control: made, label: made.textContent }
        void action()
      })
      made.className = danger ? 'main danger' : 'main filled'
      // Beside 취소 승인 the other word would seem to mean the same.
      if (label.includes(CANCEL)) leaveButton.textContent = CLOSE
      buttons.append(made)
      return made
    },
    close,
    finish() {
      leaveButton.textContent = CLOSE
      if (dialog.open) leaveButton.focus()
    },
    async execute(action, onSuccess, success, keepOnError = false, keepOpen = false) {
      if (busy) return
      const focused = document.activeElement
      lock(true)
      const giveBackLabel = sayBusy(pressed)
      addEventListener('beforeunload', stay)
      let leaves = true
      try {
        const result = await ask(action())
        // The session has ended, and the seller's screen with it.
        if (!dialog.open) return
        leaves = result.ok || !keepOnError
        toast(result, success)
        if (result.ok) leaveButton.textContent = CLOSE
        if (result.ok) onSuccess?.()
      } finally {
        removeEventListener('beforeunload', stay)
        lock(false)
        giveBackLabel()
        if (leaves && !keepOpen) close()
        else if (focused instanceof HTMLElement && dialog.contains(focused)) focused.focus()
      }
    },
  }
}

/** Some dialogs have said more exactly already what they do. */
function sayBusy(pressed: Pressed | undefined) {
  if (pressed === undefined || pressed.control.textContent !== pressed.label) return () => {}
  const { control, label } = pressed
  control.style.minWidth = `${control.offsetWidth}px`
  control.textContent = BUSY
  return () => {
    control.textContent = label
    control.style.minWidth = ''
  }
}

function headingLines({ meta, summary, summaryTitle, summaryExtra }: DialogOptions) {
  const lines: HTMLElement[] = []
  if (meta !== undefined) lines.push(element('p', meta, 'meta'))
  if (summary !== undefined) {
    const line = element('p', undefined, 'summary')
    const text = element('span', summary, 'cut')
    text.title = summaryTitle ?? summary
    line.append(text)
    if (summaryExtra !== undefined) line.append(element('span', summaryExtra, 'muted'))
    lines.push(line)
  }
  return lines
}

function consume(event: Event) {
  event.preventDefault()
  event.stopImmediatePropagation()
}

const writesLines = (target: EventTarget | null) =>
  target instanceof HTMLTextAreaElement || (target instanceof HTMLElement && target.isContentEditable)

/**
 * Enter presses the focused button or link, not the main button: on 취소 it must never place an order. In a search field
 * it only ends the search.
 */
const answersEnter = (target: EventTarget | null) =>
  target instanceof Element && target.closest('button, a[href], summary, input[type="search"]') !== null

interface ConfirmOptions extends DialogOptions {
  danger?: boolean
  warning?: string
  submitLabel?: string
  onSuccess?: () => void
  success?: string
}

/** Asks before it acts. The dialog closes after the action, whatever its outcome. */
export function confirmAction(title: string, message: string, action: Action, options: ConfirmOptions = {}) {
  const view = modal(title, options)
  view.body.append(element('p', message, options.danger ? 'alert danger' : undefined))
  if (options.warning !== undefined) view.body.append(element('p', options.warning, 'alert warning'))
  view.submit(
    options.submitLabel ?? '확인',
    () => view.execute(action, options.onSuccess, options.success),
    options.danger,
  )
}
