import type { Clipboard, WebWindow } from '../shell'
import type { DesktopPrograms } from './programs/programs'
import { tableMarkup, tableText } from './table-copy'

/** Copies text with a program of the system. Where there is none, the page of the application's window does it. */
export class SystemClipboard implements Clipboard {
  constructor(private readonly deps: { programs: DesktopPrograms; appWindow(): WebWindow | undefined }) {}

  async writeText(text: string): Promise<void> {
    if (await this.#byProgram(text)) return
    const page = this.deps.appWindow()?.page
    if (!page) throw new Error('There is no way to the clipboard.')
    await page.run(`navigator.clipboard.writeText(${JSON.stringify(text)})`, {
      userGesture: true,
      timeoutMs: 5_000,
    })
  }

  /** Only the page can offer two forms of a copy on every system. */
  async writeTable(rows: readonly (readonly string[])[]): Promise<void> {
    const text = tableText(rows)
    const copied = await this.deps
      .appWindow()
      ?.page.run<boolean>(copyScript(text, tableMarkup(rows)), { userGesture: true, timeoutMs: 5_000 })
      .catch(() => false)
    if (!copied) await this.writeText(text)
  }

  async #byProgram(text: string): Promise<boolean> {
    const { programs } = this.deps
    if (process.platform === 'win32') {
      // As base64, because PowerShell reads its input in the console's old character set.
      const input = Buffer.from(text).toString('base64')
      return (await programs.powerShell(WINDOWS_COPY, { input })).code === 0
    }
    if (process.platform === 'darwin') {
      const environment = { LC_CTYPE: 'UTF-8' }
      return (await programs.run('/usr/bin/pbcopy', [], { input: text, environment })).code === 0
    }
    // These programs leave a process running that provides the text until something else is copied.
    const wayland = process.env['WAYLAND_DISPLAY'] ? programs.installed('wl-copy') : undefined
    if (wayland) return (await programs.run(wayland, [], { input: text, output: false })).code === 0
    const xclip = programs.installed('xclip')
    if (xclip) {
      return (
        (await programs.run(xclip, ['-selection', 'clipboard'], { input: text, output: false })).code === 0
      )
    }
    const xsel = programs.installed('xsel')
    return (
      xsel !== undefined &&
      (await programs.run(xsel, ['-b', '-i'], { input: text, output: false })).code === 0
    )
  }
}

const WINDOWS_COPY = `
$bytes = [Convert]::FromBase64String([Console]::In.ReadToEnd())
$text = [Text.Encoding]::UTF8.GetString($bytes)
if ($text) { Set-Clipboard -Value $text } else { Set-Clipboard -Value $null }
`

/** As if a person had copied: what a page copies by itself loses the format of its cells. */
const copyScript = (text: string, markup: string) => `(() => {
  let copied = false
  const copy = (event) => {
    event.preventDefault()
    event.stopImmediatePropagation()
    event.clipboardData.setData('text/plain', ${JSON.stringify(text)})
    event.clipboardData.setData('text/html', ${JSON.stringify(markup)})
    copied = true
  }
  addEventListener('copy', copy, true)
  const done = document.execCommand('copy')
  removeEventListener('copy', copy, true)
  return done && copied
})()`
