import type { DesktopPrograms } from '../programs/programs'

/** The process must end even if nobody is there to close the dialog. */
const PATIENCE_MS = 10 * 60_000

/** Shows a message in the system's own dialog, or nothing where there is none. */
export async function showStartFailure(programs: DesktopPrograms, title: string, message: string) {
  // Without a timer the process would end at once, and the dialog with it.
  const stay = setTimeout(() => {}, PATIENCE_MS)
  await show(programs, title, message)
  clearTimeout(stay)
}

async function show(programs: DesktopPrograms, title: string, message: string): Promise<unknown> {
  const limitMs = PATIENCE_MS
  if (process.platform === 'win32') {
    const environment = { FAILURE_TITLE: title, FAILURE_TEXT: message }
    return programs.powerShell(WINDOWS_MESSAGE, { environment, limitMs })
  }
  if (process.platform === 'darwin') {
    return programs.run('/usr/bin/osascript', ['-e', MAC_MESSAGE, '--', title, message], { limitMs })
  }
  const zenity = programs.installed('zenity')
  if (zenity) {
    const texts = ['--error', '--no-markup', `--title=${title}`, `--text=${message}`]
    return programs.run(zenity, texts, { limitMs })
  }
  const kdialog = programs.installed('kdialog')
  return kdialog && programs.run(kdialog, ['--title', title, '--error', message], { limitMs })
}

const MAC_MESSAGE = `on run texts
  activate
  display alert (item 1 of texts) message (item 2 of texts) as critical
end run`

const WINDOWS_MESSAGE = `
Add-Type -AssemblyName System.Windows.Forms
$owner = New-Object System.Windows.Forms.Form -Property @{ TopMost = $true }
[void][System.Windows.Forms.MessageBox]::Show($owner, $env:FAILURE_TEXT, $env:FAILURE_TITLE, 'OK', 'Error')
`
