import { Socket } from 'node:net'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { createInterface } from 'node:readline'
import type { Duplex } from 'node:stream'
import { HOUR, SECOND } from '../../../shared/base/time'
import type { Shell, WebPage, WebWindow } from '../../../platform/shell'
import { messageOf } from '../../base/errors'
import type { HttpAnswer, HttpClient, HttpRequest } from '../../base/http-client'
import type { MainWindow } from '../window/main-window'
import type { EmitToPage } from '../page-events'
import { processTree, type RunningProcess } from './process-tree'

/*
 * Lets the program that started a development run use the application like a person: the demo, the journeys in tests/
 * and the bench. They talk over a two-way pipe: `--remote-control-fd=3` with `stdio: ['ignore', 'inherit', 'inherit',
 * 'pipe']`. Each line is a JSON value:
 *
 *   command  {"id": 1, "do": "page.run", "with": {"script": "document.title"}}
 *   result   {"id": 1, "ok": true, "value": "코벨라"}   or   {"id": 1, "ok": false, "message": "…"}
 *   event    {"event": "services-ready"}               once, when requests of the page can be answered
 *            {"event": "page-shown"}                   each time the page of the main window has loaded
 *            {"event": "crashed"}                      the browser has died, or that page
 *
 * `RemoteCommands` lists the commands. Results come in the order in which the commands end. When the pipe ends, the
 * application quits, so that it does not stay behind when its starter dies.
 */

export interface RemoteCommands {
  /** The value of a script expression in the application's own page; waits for the page to load. */
  'page.run': (o: { script: string; timeoutMs?: number }) => Promise<unknown>
  /** A picture of that page: PNG in base64. */
  'page.picture': () => Promise<string>
  /**
   * Sends the page an event, in the names it listens with: `{"space": "app", "name": "onNavigate", "payload":
   * "new"}`.
   */
  'page.emit': (o: { space: string; name: string; payload?: unknown }) => Promise<void>
  /** What a second start does: shows the main window, or opens it anew. */
  'window.show': () => Promise<void>
  'window.hide': () => Promise<void>
  /** Like a click on its close button. */
  'window.close': () => Promise<void>
  /** Opens a hidden page of the named session, loads the URL if there is one, and returns the page's number. */
  'hidden.open': (o: { partition: string; url?: string }) => Promise<number>
  'hidden.load': (o: { page: number; url: string; timeoutMs?: number }) => Promise<void>
  'hidden.run': (o: { page: number; script: string; timeoutMs?: number }) => Promise<unknown>
  'hidden.close': (o: { page: number }) => Promise<void>
  /** The windows that show marketplaces, in the order in which they were opened. */
  'market.windows': () => Promise<{ title: string; url: string; visible: boolean }[]>
  /** Runs the script in the latest of them as if the person had clicked. */
  'market.run': (o: { script: string }) => Promise<unknown>
  /** The titles of the popups that the desktop was asked to show since the start, oldest first. */
  'popups.shown': () => Promise<string[]>
  /** Clicks on the latest of them with this title. */
  'popups.click': (o: { title: string }) => Promise<void>
  /** Resolves when the session's cookies are on the disk. */
  'session.flush': (o: { partition: string }) => Promise<void>
  'session.clear': (o: { partition: string }) => Promise<void>
  /** A request of the main process itself, as it calls its own services. */
  'http.send': (o: { url: string } & HttpRequest) => Promise<HttpAnswer>
  /**
   * What the application does by itself from time to time, now: `{"name": "product catalog"}`. `atNight` is for work that
   * waits for the night, and for a computer that nobody uses.
   */
  'work.run': (o: { name: string; atNight?: boolean }) => Promise<void>
  /** The longest time in milliseconds that the main process heard nobody, since the last time this was asked. */
  'main.busy': () => Promise<number>
  /** This process and all that it started, with their memory. The first one is the main process. */
  processes: () => Promise<RunningProcess[]>
  quit: () => Promise<void>
}

// oxlint-disable-next-line typescript/no-explicit-any -- the other side is a program of ours that follows RemoteCommands
type Command = (options: any) => Promise<unknown>

interface Controlled {
  shell: Shell
  http: HttpClient
  mainWindow: Pick<MainWindow, 'current' | 'showAppWindow' | 'onPageCrashed'>
  emit: EmitToPage
  runNow: (name: string) => Promise<void>
}

export function openRemoteControl(descriptor: number, controlled: Controlled) {
  return serveRemoteControl(new Socket({ fd: descriptor, readable: true, writable: true }), controlled)
}

/** Returns a function that sends an event. */
export function serveRemoteControl(pipe: Duplex, controlled: Controlled): (event: string) => void {
  const commands = new Map<string, Command>(Object.entries(commandsOf(controlled)))
  const say = (line: unknown) => {
    if (pipe.writable) pipe.write(`${JSON.stringify(line)}\n`)
  }

  const answer = async (line: string) => {
    const { id, do: name, with: options = {} } = JSON.parse(line)
    try {
      const command = commands.get(name)
      if (command === undefined) throw new Error(`Unknown command: ${name}`)
      say({ id, ok: true, value: await command(options) })
    } catch (error) {
      say({ id, ok: false, message: messageOf(error) })
    }
  }

  const lines = createInterface({ input: pipe })
  lines.on('line', (line) => void answer(line))
  // When the other side was killed, the pipe may fail instead of ending, and writing to it fails again.
  for (const end of ['close', 'error']) lines.on(end, () => controlled.shell.app.quit())
  pipe.on('error', () => {})
  const crashed = () => say({ event: 'crashed' })
  controlled.shell.onBrowserDied(crashed)
  controlled.mainWindow.onPageCrashed(crashed)
  return (event) => say({ event })
}

/** Measures only from the first question on. */
function longestTask() {
  const resolution = 5
  const delay = monitorEventLoopDelay({ resolution })
  return async () => {
    const longest = delay.max / 1e6 - resolution
    delay.enable()
    delay.reset()
    return longest
  }
}

/** Moves the computer to where it is three in the morning, while nobody has touched it for an hour. */
async function byNight(shell: Shell, work: () => Promise<void>) {
  const { TZ } = process.env
  const idleSeconds = Reflect.get(shell, 'idleSeconds')
  const hoursAhead = ((3 - new Date().getUTCHours() + 36) % 24) - 12
  // The names of these time zones have the opposite sign.
  process.env['TZ'] = `Etc/GMT${hoursAhead > 0 ? '-' : '+'}${Math.abs(hoursAhead)}`
  shell.idleSeconds = async () => HOUR / SECOND
  try {
    await work()
  } finally {
    shell.idleSeconds = idleSeconds
    if (TZ === undefined) delete process.env['TZ']
    else process.env['TZ'] = TZ
  }
}

function commandsOf({ shell, http, mainWindow, emit, runNow }: Controlled): RemoteCommands {
  const hiddenPages = new Map<number, WebPage>()
  const marketWindows = new Map<WebWindow, string>()
  const openWindow = Reflect.get(shell, 'openWindow')
  shell.openWindow = (options) => {
    const window = Reflect.apply(openWindow, shell, [options])
    marketWindows.set(window, options.title)
    window.on('closed', () => marketWindows.delete(window))
    return window
  }

  const popups: { title: string; onClick?: () => void }[] = []
  const { notices } = shell
  const show = notices.show.bind(notices)
  notices.show = (notice) => {
    popups.push(notice)
    return show(notice)
  }

  const shownWindow = () => {
    const found = mainWindow.current()
    if (found === undefined) throw new Error('The main window is closed.')
    return found
  }
  const loadedWindow = async () => {
    const found = shownWindow()
    await found.loaded
    return found
  }
  const hiddenPage = (id: number) => {
    const page = hiddenPages.get(id)
    if (page === undefined) throw new Error(`No hidden page ${id}.`)
    return page
  }

  return {
    'page.run': async ({ script, timeoutMs }) => (await loadedWindow()).page.run(script, { timeoutMs }),
    'page.picture': async () => Buffer.from(await (await loadedWindow()).capture()).toString('base64'),
    'page.emit': async ({ space, name, payload }) => {
      await loadedWindow()
      Reflect.apply(emit, undefined, [space, name, payload])
    },
    'window.show': async () => mainWindow.showAppWindow(),
    'window.hide': async () => shownWindow().hide(),
    'window.close': async () => shownWindow().close(),
    'hidden.open': async ({ partition, url }) => {
      const page = await shell.openHiddenPage(partition)
      hiddenPages.set(page.id, page)
      page.onDestroyed(() => hiddenPages.delete(page.id))
      if (url !== undefined) await page.load(url)
      return page.id
    },
    'hidden.load': async ({ page, url, timeoutMs }) => hiddenPage(page).load(url, { timeoutMs }),
    'hidden.run': async ({ page, script, timeoutMs }) => hiddenPage(page).run(script, { timeoutMs }),
    'hidden.close': async ({ page }) => hiddenPage(page).destroy(),
    'market.windows': async () =>
      [...marketWindows].map(([window, title]) => ({
        title,
        url: window.page.url(),
        visible: window.isVisible(),
      })),
    'market.run': async ({ script }) => {
      const latest = [...marketWindows.keys()].at(-1)
      if (latest === undefined) throw new Error('No window shows a marketplace.')
      return latest.page.run(script, { userGesture: true })
    },
    'popups.shown': async () => popups.map(({ title }) => title),
    'popups.click': async ({ title }) => popups.findLast((popup) => popup.title === title)?.onClick?.(),
    'session.flush': async ({ partition }) => shell.session(partition).cookies.flush(),
    'session.clear': async ({ partition }) => shell.session(partition).clear(),
    'http.send': async ({ url, ...request }) => http.send(url, request),
    'work.run': ({ name, atNight }) => (atNight ? byNight(shell, () => runNow(name)) : runNow(name)),
    'main.busy': longestTask(),
    processes: async () => processTree(process.pid),
    // Not at once: the result must be sent first.
    quit: async () => void setImmediate(() => shell.app.quit()),
  }
}
