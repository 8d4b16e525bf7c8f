/*
 * Opens the save dialog through PowerShell, AppleScript, zenity or kdialog and reads the chosen
 * path from the program's output. `choose` picks the program, and `chooseSavePath` turns its
 * result into a path or undefined.
 */
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { DesktopPrograms } from './programs/programs'

/**
 * The dialog waits for a person, so the usual limit of `run` would be far too short.
 */
const PATIENCE_MS = 60 * 60_000

/** Asks where to save a file, in the system's own dialog. Returns undefined when the person cancelled. */
export async function chooseSavePath(
  programs: DesktopPrograms,
  title: string,
  name: string,
): Promise<string | undefined> {
  const { code, output } = await choose(programs, title, name)
  const path = output.replace(/\r?\n$/, '')
  // A cancelled Windows dialog writes nothing but still ends with code 0, so the path is checked
  // too. After the time limit there is no code.
  return code === 0 && path !== '' ? path : undefined
}

function choose(programs: DesktopPrograms, title: string, name: string) {
  const limitMs = PATIENCE_MS
  if (process.platform === 'win32') {
    const environment = { SAVE_TITLE: title, SAVE_NAME: name }
    return programs.powerShell(WINDOWS_SAVE, { environment, limitMs })
  }
  if (process.platform === 'darwin') {
    // After `--` a title that begins with a dash is still read as a text.
    return programs.run('/usr/bin/osascript', ['-e', MAC_SAVE, '--', title, name], { limitMs })
  }
  const start = join(homedir(), name)
  const zenity = programs.installed('zenity')
  if (zenity) {
    const look = ['--file-selection', '--save', '--confirm-overwrite', `--title=${title}`]
    return programs.run(zenity, [...look, `--filename=${start}`], { limitMs })
  }
  const kdialog = programs.installed('kdialog')
  if (kdialog) return programs.run(kdialog, ['--title', title, '--getsavefilename', start], { limitMs })
  throw new Error('This system has no program that asks where to save a file (zenity or kdialog).')
}

/**
 * Title and name arrive as arguments, so no character in them can change the script.
 */
const MAC_SAVE = `on run texts
  activate
  POSIX path of (choose file name with prompt (item 1 of texts) default name (item 2 of texts))
end run`

/** Without an owner the dialog could open behind the application's window. */
const WINDOWS_SAVE = `
[Console]::OutputEncoding = [Text.Encoding]::UTF8
Add-Type -AssemblyName System.Windows.Forms
$owner = New-Object System.Windows.Forms.Form -Property @{ TopMost = $true }
$dialog = New-Object System.Windows.Forms.SaveFileDialog
$dialog.Title = $env:SAVE_TITLE
$dialog.FileName = $env:SAVE_NAME
if ($dialog.ShowDialog($owner) -eq 'OK') { [Console]::Out.Write($dialog.FileName) }
`
