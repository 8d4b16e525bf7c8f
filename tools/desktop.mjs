// The programs outside npm that the application needs on a developer's machine, and where each comes from.
import { spawnSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { Browser, detectBrowserPlatform, install } from '@puppeteer/browsers'
import { PUPPETEER_REVISIONS } from 'puppeteer-core/internal/revisions.js'
import { downloadFolder, findBrowser, runs } from '../platform/chromium/browser/find-browser.mjs'

const isLinux = process.platform === 'linux'

/** Whether the program can be started and ends well. */
const works = (program, ...args) => spawnSync(program, args, { stdio: 'ignore' }).status === 0

const hasDisplay = () =>
  !isLinux ||
  Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY) ||
  !spawnSync('Xvfb', ['-help'], { stdio: 'ignore' }).error

const hasKoreanFont = () =>
  !isLinux || Boolean(spawnSync('fc-list', [':lang=ko'], { encoding: 'utf8' }).stdout?.trim())

/** On Ubuntu `chromium` is a snap, which may not read the hidden folder that holds the application's data. */
const isUbuntu = () =>
  existsSync('/etc/os-release') && /^ID=ubuntu$/m.test(readFileSync('/etc/os-release', 'utf8'))

/** What Debian and Ubuntu call what is missing here. */
function missingPackages() {
  return [
    ...(findBrowser() === undefined && !isUbuntu() ? ['chromium'] : []),
    ...(hasDisplay() ? [] : ['xvfb']),
    ...(hasKoreanFont() ? [] : ['fontconfig', 'fonts-nanum']),
  ]
}

/** Undefined where `apt-get` is missing or would ask for a password. */
function aptGet() {
  if (!isLinux || !works('apt-get', '--version')) return undefined
  if (process.getuid?.() === 0) return ['apt-get']
  return works('sudo', '-n', 'true') ? ['sudo', '-n', 'apt-get'] : undefined
}

function installPackages([program, ...first], packages) {
  console.log(`Installing ${packages.join(', ')} with apt-get …`)
  const run = (...args) =>
    spawnSync(program, [...first, ...args], {
      stdio: ['ignore', 'ignore', 'inherit'],
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
    }).status === 0
  // An old package list names files that are gone.
  run('update', '-qq')
  return run('install', '-y', '-qq', '--no-install-recommends', ...packages)
}

/** Downloads Chrome for Testing once for all clones of this person. `options` are those of the downloader. */
export async function downloadBrowser(options = {}) {
  const buildId = PUPPETEER_REVISIONS.chrome
  console.log(`Downloading Chrome ${buildId} to ${downloadFolder()} …`)
  let told = 0
  const { executablePath } = await install({
    browser: Browser.CHROME,
    buildId,
    cacheDir: downloadFolder(),
    platform: detectBrowserPlatform(),
    downloadProgressCallback(done, all) {
      const percent = Math.floor((done / all) * 10) * 10
      if (percent > told) console.log(`  ${percent} %`)
      told = Math.max(told, percent)
    },
    ...options,
  })
  return executablePath
}

/** Gets what is missing. Returns what the person has to do where that is not possible. */
export async function prepareDesktop() {
  const named = process.env.KOVELA_BROWSER
  if (named && !runs(named)) return `KOVELA_BROWSER names no program that can be started: ${named}`

  const packages = missingPackages()
  const apt = packages.length > 0 ? aptGet() : undefined
  if (apt !== undefined) installPackages(apt, packages)

  if (findBrowser() === undefined) {
    try {
      await downloadBrowser()
    } catch (error) {
      console.error(`The download failed: ${error.message}`)
    }
  }
  const browser = findBrowser()
  // A downloaded browser may lack libraries of the system. Windows opens a window instead of telling its version.
  const starts = browser !== undefined && (process.platform === 'win32' || works(browser, '--version'))
  const still = missingPackages()
  if (starts && hasDisplay()) {
    if (!hasKoreanFont()) console.warn(`Korean texts show boxes without a font: install ${still.join(' ')}.`)
    return undefined
  }
  if (!isLinux) return 'Please install Chrome, Edge or Chromium, or name its program in KOVELA_BROWSER.'
  const names = new Set(starts ? still : ['chromium', ...still])
  return `Please run this once: sudo apt-get install ${[...names].join(' ')}`
}
