// Plain JavaScript, because the set-up of a new clone runs it before anything is built.
import { accessSync, constants, readdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { delimiter, join } from 'node:path'

/**
 * In order of preference: the search tries a name in all folders before the next name, so
 * `chromium` in `/snap/bin` comes before `google-chrome` in `/usr/bin`.
 */
const onPath = [
  'chromium',
  'chromium-browser',
  'google-chrome-stable',
  'google-chrome',
  'microsoft-edge-stable',
  'microsoft-edge',
]

const onMac = [
  'Google Chrome.app/Contents/MacOS/Google Chrome',
  'Microsoft Edge.app/Contents/MacOS/Microsoft Edge',
  'Chromium.app/Contents/MacOS/Chromium',
]

const onWindows = [
  'Google\\Chrome\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
  'Chromium\\Application\\chrome.exe',
]

function usualPlaces() {
  const { env } = process
  if (process.platform === 'darwin') {
    const folders = ['/Applications', join(env.HOME ?? '', 'Applications')]
    return folders.flatMap((folder) => onMac.map((program) => join(folder, program)))
  }
  if (process.platform === 'win32') {
    // Variables that are not set are dropped, because `join` throws on undefined.
    const folders = [env.PROGRAMFILES, env['PROGRAMFILES(X86)'], env.LOCALAPPDATA].filter(Boolean)
    return onWindows.flatMap((program) => folders.map((folder) => join(folder, program)))
  }
  // A folder that is also in `PATH` is searched twice, so the same program can be listed more than
  // once.
  const folders = [
    ...(env.PATH ?? '').split(delimiter),
    '/usr/bin',
    '/usr/local/bin',
    '/snap/bin',
    '/opt/google/chrome',
  ]
  return onPath.flatMap((program) => folders.map((folder) => join(folder, program)))
}

/** The set-up of a clone downloads a browser to this folder when the machine has none. */
export function downloadFolder() {
  const { env } = process
  if (process.platform === 'darwin') return join(homedir(), 'Library/Caches/kovela')
  if (process.platform === 'win32') return join(env.LOCALAPPDATA ?? homedir(), 'kovela-cache')
  // `||` rather than `??`, so that an empty `XDG_CACHE_HOME` also falls back to `.cache`.
  return join(env.XDG_CACHE_HOME || join(homedir(), '.cache'), 'kovela')
}

/**
 * The paths for all systems are tried in each version's folder; `runs` leaves the one that exists.
 */
const inDownload = [
  'chrome-linux64/chrome',
  'chrome-win64\\chrome.exe',
  ...['arm64', 'x64'].map(
    (processor) =>
      `chrome-mac-${processor}/Google Chrome for Testing.app/Contents/MacOS/Google Chrome for Testing`,
  ),
]

export function findDownloadedBrowser() {
  const folder = join(downloadFolder(), 'chrome')
  try {
    // Compares digits as numbers, so a folder with 158.0.10 comes before one with 158.0.9. A
    // missing download folder makes `readdirSync` throw, which gives undefined below.
    const latestFirst = readdirSync(folder).toSorted((a, b) => b.localeCompare(a, 'en', { numeric: true }))
    return latestFirst
      .flatMap((version) => inDownload.map((program) => join(folder, version, program)))
      .find(runs)
  } catch {
    return undefined
  }
}

/**
 * Checks the permission to execute without starting the program. On Windows, Node only checks that
 * the file exists.
 */
export const runs = (program) => {
  try {
    accessSync(program, constants.X_OK)
    return true
  } catch {
    return false
  }
}

export function findBrowsers() {
  const named = process.env.KOVELA_BROWSER
  // A named program replaces the search: if it can't be run, the list is empty and no installed
  // browser is used instead.
  if (named) return [named].filter(runs)
  return [...usualPlaces().filter(runs), findDownloadedBrowser()].filter(Boolean)
}

export const findBrowser = () => findBrowsers()[0]
