// Plain JavaScript, because the set-up of a new clone runs it before anything is built.
import { accessSync, constants } from 'node:fs'
import { delimiter, join } from 'node:path'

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
    const folders = [env.PROGRAMFILES, env['PROGRAMFILES(X86)'], env.LOCALAPPDATA].filter(Boolean)
    return onWindows.flatMap((program) => folders.map((folder) => join(folder, program)))
  }
  const folders = [
    ...(env.PATH ?? '').split(delimiter),
    '/usr/bin',
    '/usr/local/bin',
    '/snap/bin',
    '/opt/google/chrome',
  ]
  return onPath.flatMap((program) => folders.map((folder) => join(folder, program)))
}

const runs = (program) => {
  try {
    accessSync(program, constants.X_OK)
    return true
  } catch {
    return false
  }
}

export function findBrowser() {
  const named = process.env.KOVELA_BROWSER
  if (named) return runs(named) ? named : undefined
  return usualPlaces().find(runs)
}
