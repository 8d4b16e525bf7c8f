import { chmod, writeFile } from 'node:fs/promises'
import type { AppWindow, AppWindowOptions, Dialogs, WebWindow } from '../shell'
import { chooseSavePath } from './save-path'
import { showStartFailure } from './life/start-failure'
import type { DesktopPrograms } from './programs/programs'

export interface DialogOptions {
  programs: DesktopPrograms
  /** Returns the path of an empty page. */
  blankPage(): string
  /** Opens a window like the application's own, beside it. */
  openDialog(options: AppWindowOptions): AppWindow
  appWindow(): WebWindow | undefined
}

/** An isolated world, so that scripts of the page can neither see nor change the question. */
const WORLD = 'dialogs'
/**
 * A person may take long to answer, but a call to a page has a time limit. So the answer is asked for again and
 * again.
 */
const ASK_EVERY_MS = 15_000

/**
 * Questions are shown in a small browser window, and files are opened through the browser's file chooser. So both
 * work the same on every system.
 */
export function createDialogs(options: DialogOptions): Dialogs {
  return {
    async ask({ parent, title, message, detail, buttons, cancelIndex }) {
      const window = options.openDialog({
        file: options.blankPage(),
        bridge: '{ expose() {} }',
        bounds: over(parent),
        title,
        show: true,
        onCall: async () => undefined,
      })
      try {
        await window.loaded
        return await answerOf<number>(window, ASK, { title, message, detail, buttons, cancelIndex })
      } catch {
        // The person closed the window instead of answering.
        return cancelIndex
      } finally {
        window.destroy()
      }
    },

    startFailure: (title, message) => showStartFailure(options.programs, title, message),

    async openFile({ parent, filters }) {
      const window = parent ?? options.appWindow()
      if (!window || window.isDestroyed()) return undefined
      const accept = filters.flatMap((filter) => filter.extensions.map((extension) => `.${extension}`))
      const chosen = answerOf<{ name: string; data: string } | null>(window, OPEN_FILE, accept.join(','))
      const file = await chosen.catch((error: unknown) => {
        // The file chooser closed with its window.
        if (window.isDestroyed()) return null
        throw error
      })
      return file ? { name: file.name, bytes: new Uint8Array(Buffer.from(file.data, 'base64')) } : undefined
    },

    async saveFile({ title, name, content }) {
      const path = await chooseSavePath(options.programs, title, name)
      if (path === undefined) return false
      // `mode` has no effect on a file that already exists, which others might be able to read.
      await writeFile(path, content, { mode: 0o600 })
      await chmod(path, 0o600)
      return true
    },
  }
}

/** Returns bounds in the middle of the window that the question belongs to. */
function over(parent: WebWindow | undefined): { x?: number; y?: number; width: number; height: number } {
  const size = { width: 460, height: 240 }
  const { x, y, width, height } = parent?.normalBounds() ?? { x: 0, y: 0, width: 0, height: 0 }
  if (width === 0) return size
  return {
    ...size,
    x: Math.max(0, x + Math.round((width - size.width) / 2)),
    y: Math.max(0, y + Math.round((height - size.height) / 3)),
  }
}

async function answerOf<T>(window: WebWindow, question: string, argument: unknown): Promise<T> {
  const { page } = window
  const start = `globalThis.answer = (${question})(${JSON.stringify(argument)}).then(value => ({ value })); true`
  await page.runIsolated(WORLD, start, { userGesture: true })
  const look = `Promise.race([answer, new Promise(done => setTimeout(done, ${ASK_EVERY_MS}, null))])`
  for (;;) {
    const answer = await page.runIsolated<{ value: T } | null>(WORLD, look)
    if (answer) return answer.value
  }
}

const ASK = `question => new Promise(done => {
  document.title = question.title
  const add = (parent, tag, text, style) => {
    const element = document.createElement(tag)
    element.textContent = text
    element.style.cssText = style
    return parent.appendChild(element)
  }
  document.documentElement.style.cssText = 'color-scheme: light dark; height: 100%'
  const body = document.body
  body.style.cssText = 'box-sizing: border-box; min-height: 100%; margin: 0; padding: 24px; font: 14px/1.5 system-ui, sans-serif;' +
    'display: flex; flex-direction: column; gap: 8px; overflow-wrap: anywhere'
  add(body, 'h1', question.message, 'font-size: 16px; margin: 0')
  add(body, 'p', question.detail ?? '', 'margin: 0; white-space: pre-wrap')
  const row = add(body, 'div', '', 'display: flex; gap: 8px; justify-content: flex-end; margin-top: auto; padding-top: 16px')
  question.buttons.forEach((label, index) => {
    const button = add(row, 'button', label, 'font: inherit; padding: 6px 16px')
    button.onclick = () => done(index)
    if (index === 0) button.focus()
  })
  addEventListener('keydown', event => { if (event.key === 'Escape') done(question.cancelIndex) })
})`

const OPEN_FILE = `accept => new Promise((done, fail) => {
  const input = document.createElement('input')
  input.type = 'file'
  input.accept = accept
  input.oncancel = () => done(null)
  input.onchange = () => {
    const file = input.files[0]
    const reader = new FileReader()
    reader.onerror = () => fail(reader.error)
    reader.onload = () => done({ name: file.name, data: reader.result.slice(reader.result.indexOf(',') + 1) })
    reader.readAsDataURL(file)
  }
  // Without a reference the input could be garbage-collected while the chooser is open.
  globalThis.chooser = input
  input.click()
})`
