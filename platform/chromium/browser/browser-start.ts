import { type ChildProcess, spawn } from 'node:child_process'
import { Readable, Writable } from 'node:stream'
import type { StandInHosts } from '../parts'
import { withoutCrashReports } from './crash-reports'
import { PipeTransport } from './pipe-transport'
import { prepareProfile } from './profile-folder'
import { needsVirtualDisplay, startVirtualDisplay } from './virtual-display'

export interface StartOptions {
  program: string
  /** Empty when it is unknown. */
  version: string
  /** The browser's profile folder. */
  folder: string
  windowClass: string
  /** The browser's language where the system names none; English by default. */
  language?: string
  standIns?: StandInHosts
  /** More features of the browser to turn off. */
  featuresOff?: readonly string[]
  /** More arguments of its command line. */
  switches?: readonly string[]
  /** The user agent of all pages; the browser's own by default. */
  userAgent?: string
}

export interface StartedBrowser {
  child: ChildProcess
  transport: PipeTransport
  /** The last lines that it wrote, for the message of a failed start. */
  lastWords(): string
  /** Opens a window without tabs and address bar on this address. */
  openApp(address: string): void
}

/** Lists under an address bar. Our windows have none, but each would start processes for them. */
export const addressBarFeatures = ['WebUIOmniboxPopup', 'WebUIOmniboxAimPopup']

const featuresOff = [
  'Translate',
  'MediaRouter',
  'OptimizationHints',
  'GlobalMediaControls',
  'IntensiveWakeUpThrottling',
  'DestroyProfileOnBrowserClose',
  ...addressBarFeatures,
]

function commonArguments({ folder, windowClass, standIns }: StartOptions): string[] {
  const isRoot = process.getuid?.() === 0
  const list = [`--user-data-dir=${folder}`, `--class=${windowClass}`]
  if (isRoot) list.push('--no-sandbox')
  // Without it every window would show a warning bar about these switches.
  if (isRoot || standIns !== undefined) list.push('--test-type')
  return list
}

function firstArguments(options: StartOptions): string[] {
  const off = [...featuresOff, ...(options.featuresOff ?? [])]
  const list = [
    ...commonArguments(options),
    '--remote-debugging-pipe',
    '--no-first-run',
    '--no-default-browser-check',
    '--hide-crash-restore-bubble',
    '--disable-search-engine-choice-screen',
    '--disable-sync',
    '--disable-default-apps',
    '--disable-component-update',
    '--disable-background-networking',
    '--disable-breakpad',
    // Otherwise the browser would end with its last window. (Hidden pages would still be closed if extensions were
    // off.)
    '--keep-alive-for-test',
    // Hidden pages must run at full speed, and the application itself decides which windows pages may open.
    '--disable-background-timer-throttling',
    '--disable-backgrounding-occluded-windows',
    '--disable-renderer-backgrounding',
    '--disable-popup-blocking',
    '--disable-hang-monitor',
    '--disable-dev-shm-usage',
    // The profile holds no secrets. Without these the system would ask the person to unlock the key ring.
    '--password-store=basic',
    '--use-mock-keychain',
    ...(options.switches ?? []),
  ]
  const { standIns, userAgent } = options
  if (userAgent !== undefined) list.push(`--user-agent=${userAgent}`)
  if (!RELEASE && standIns !== undefined) {
    const rules = standIns.hosts.map((host) => `MAP ${host}:443 127.0.0.1:${standIns.port}`)
    list.push(
      `--host-resolver-rules=${[...rules, 'MAP * ~NOTFOUND', 'EXCLUDE 127.0.0.1'].join(', ')}`,
      `--ignore-certificate-errors-spki-list=${standIns.certificateHash}`,
    )
    // All hosts are on this machine then, and the browser would block their requests to one another.
    off.push('LocalNetworkAccessChecks')
  }
  list.push(`--disable-features=${off.join(',')}`)
  return list
}

/** Only Linux browsers take their language from these variables; on Windows and macOS the result has no effect. */
function namesLanguage({ LANGUAGE, LC_ALL, LC_MESSAGES, LANG }: NodeJS.ProcessEnv): boolean {
  return !/^(C|POSIX)?(\.|$)/.test(LANGUAGE || LC_ALL || LC_MESSAGES || LANG || '')
}

/** Starts the browser. `app` is the address of a first window without tabs; without it no window opens. */
export async function startBrowser(options: StartOptions, app?: string): Promise<StartedBrowser> {
  const { program, folder, version } = options
  const starting = needsVirtualDisplay() ? startVirtualDisplay(folder) : undefined
  const endDisplay = () => void starting?.then((display) => display.end()).catch(() => {})
  const [display] = await Promise.all([starting, prepareProfile(folder, version)]).catch((error: unknown) => {
    endDisplay()
    throw error
  })
  const env: NodeJS.ProcessEnv = {
    ...process.env,
    ...withoutCrashReports(folder),
    ...display?.environment,
  }
  if (options.language !== undefined && !namesLanguage(env)) env.LANGUAGE = options.language
  const child = spawn(
    program,
    [...firstArguments(options), app === undefined ? '--no-startup-window' : `--app=${app}`],
    {
      env,
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
      // Ctrl+C in the terminal must reach only us: we end the browser after everything is saved.
      detached: process.platform !== 'win32',
    },
  )
  child.once('exit', endDisplay).once('error', endDisplay)
  const [, , , output, input] = child.stdio
  if (!(output instanceof Writable) || !(input instanceof Readable)) {
    throw new Error('The browser could not be started.')
  }
  let words = ''
  child.stderr?.on('data', (chunk: Buffer) => {
    words = (words + chunk.toString('utf8')).slice(-2_000)
  })
  return {
    child,
    transport: new PipeTransport(output, input),
    lastWords: () => words.trim(),
    openApp(address) {
      // A second process hands the window over to the running browser and ends.
      const second = spawn(program, [...commonArguments(options), `--app=${address}`], {
        env,
        stdio: 'ignore',
      })
      second.once('error', () => {})
    },
  }
}
