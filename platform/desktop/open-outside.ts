import { statSync } from 'node:fs'
import { resolve } from 'node:path'
import { startForGood } from './programs/process'
import type { DesktopPrograms } from './programs/programs'
import { windowsProgram } from './programs/windows-command'

/** A program that has not failed within this time has succeeded, or keeps running as the person's browser. */
const FAILS_WITHIN_MS = 3_000

/** Opens a web address in the person's own browser. */
export async function openExternal(programs: DesktopPrograms, url: string): Promise<void> {
  const address = new URL(url)
  if (address.protocol !== 'https:' && address.protocol !== 'http:') {
    throw new Error(`Only web addresses are opened, not ${address.protocol}`)
  }
  if (process.platform === 'win32') {
    await hand(windowsProgram('System32\\rundll32.exe'), ['url.dll,FileProtocolHandler', address.href])
  } else {
    await hand(opener(programs), [address.href])
  }
}

/** Shows an existing folder in the file manager. */
export async function openFolder(programs: DesktopPrograms, path: string): Promise<void> {
  const folder = resolve(path)
  if (!statSync(folder).isDirectory()) throw new Error(`Not a folder: ${folder}`)
  if (process.platform === 'win32') {
    // Always in quotes, because the file manager takes a comma for the end of the path. Its exit code means nothing.
    await hand(windowsProgram('explorer.exe'), [`"${folder}"`], { anyCode: true, verbatim: true })
  } else if (process.platform === 'darwin') {
    // The Finder is named, because a folder may be an application bundle, which would be started.
    await hand('/usr/bin/open', ['-a', 'Finder', folder])
  } else {
    await hand(opener(programs), [folder])
  }
}

/** PowerShell opens the window: a program that we start has none, or ends with us. */
const OPEN_POWERSHELL = `
$script = '"{0}"' -f $env:SCRIPT_TO_RUN
Start-Process powershell.exe -ArgumentList '-NoProfile', '-ExecutionPolicy', 'Bypass', '-File', $script
if (-not $?) { exit 1 }`

export async function runInTerminal(programs: DesktopPrograms, script: string): Promise<void> {
  if (process.platform === 'darwin') {
    await hand('/usr/bin/open', [script])
  } else if (process.platform === 'win32') {
    const environment = { SCRIPT_TO_RUN: script }
    const { code, failure, errors } = await programs.powerShell(OPEN_POWERSHELL, { environment })
    if (code !== 0) throw new Error(`PowerShell opened no window: ${errors}`, { cause: failure })
  } else {
    throw new Error('This system has no terminal that is known.')
  }
}

function opener(programs: DesktopPrograms): string {
  if (process.platform === 'darwin') return '/usr/bin/open'
  const program = programs.installed('xdg-open')
  if (!program) throw new Error('This system has no program that opens addresses (xdg-open).')
  return program
}

/** Starts a program that keeps running when the application ends. */
function hand(
  file: string,
  programArguments: string[],
  options: { anyCode?: boolean; verbatim?: boolean } = {},
): Promise<void> {
  return new Promise((done, fail) => {
    const child = startForGood(file, programArguments, options)
    const timer = setTimeout(done, FAILS_WITHIN_MS)
    timer.unref()
    child.on('error', (error) => {
      clearTimeout(timer)
      fail(error)
    })
    child.on('exit', (code) => {
      clearTimeout(timer)
      if (code === 0 || options.anyCode) done()
      else fail(new Error(`${file} ended with ${code}.`))
    })
  })
}
