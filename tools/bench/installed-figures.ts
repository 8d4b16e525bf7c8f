import { execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { processTree } from '../../main/app/development/process-tree'
import { needsVirtualDisplay, startVirtualDisplay } from '../../platform/chromium/browser/virtual-display'
import { until } from '../until'
import type { FigureGroup } from './figure'
import { inFolder, median } from './measure'

const run = promisify(execFile)

const STARTS = 7
const REST_MS = 5000

/**
 * Loaded before the application: writes down when it reaches its marks, in milliseconds since 1970, and how long the
 * processor has worked for it by then. That hardly depends on what else the computer does.
 */
const probe = (file: string) => `
  const { appendFileSync } = require('node:fs')
  performance.mark = (name) => {
    const { user, system } = process.cpuUsage()
    const now = performance.timeOrigin + performance.now()
    appendFileSync(${JSON.stringify(file)}, [name, now, (user + system) / 1000].join(' ') + '\\n')
  }`

/** Makes the package for Debian and unpacks it, which needs no rights. Returns the folder with its programs. */
async function unpacked(folder: string): Promise<string> {
  // Otherwise the packager would install what it needs.
  for (const tool of ['strip', 'dpkg-deb', 'npm', 'tar']) {
    await run(tool, ['--version']).catch((cause: unknown) => {
      throw new Error(`There is no ${tool} here to make the package for Debian with`, { cause })
    })
  }
  const packager = join(import.meta.dirname, '../tools/package/package.mjs')
  const options = ['debian', '--never-updated', `--to=${folder}`]
  const env = { ...process.env, KOVELA_QUICK_PACKAGE: 'yes' }
  await run(process.execPath, [packager, ...options], { env })
  const [file = ''] = readdirSync(folder).filter((name) => name.endsWith('.deb'))
  await run('dpkg-deb', ['--extract', join(folder, file), folder])
  return join(folder, 'usr/lib/kovela')
}

interface Start {
  services: number
  work: number
  page: number
  memory: number
}

interface Installed {
  program: string
  home: string
  /** What programs need to know to show their windows. */
  display?: Record<string, string>
}

/** Starts it as `/usr/bin/kovela` does, for a person who has nothing but this home. */
async function start({ program, home, display }: Installed, restMs = 0): Promise<Start> {
  const marks = join(home, 'marks')
  writeFileSync(marks, '')
  writeFileSync(join(home, 'probe.cjs'), probe(marks))
  const begun = performance.timeOrigin + performance.now()
  const node = ['--disable-sigusr1', '--use-system-ca', '--require', join(home, 'probe.cjs')]
  const application = spawn(join(program, 'node'), [...node, join(program, 'main.js')], {
    stdio: ['ignore', 'ignore', 'inherit'],
    env: {
      ...process.env,
      ...display,
      HOME: home,
      XDG_CONFIG_HOME: join(home, '.config'),
      // Nobody answers there.
      KOVELA_API_BASE: 'https://127.0.0.1:9',
    },
  })
  const ended = once(application, 'exit')
  const reached = (mark: string) => {
    const line = readFileSync(marks, 'utf8')
      .split('\n')
      .find((one) => one.startsWith(mark))
    const [, at, work] = line?.split(' ').map(Number) ?? []
    return { after: (at ?? Number.NaN) - begun, work: work ?? Number.NaN }
  }
  try {
    await until(() => reached('page-shown').after > 0, 'its page is shown')
    await new Promise((resolve) => setTimeout(resolve, restMs))
    const processes = processTree(application.pid ?? 0).filter(({ name }) => name !== 'Xvfb')
    const memory = processes.reduce((sum, { memory: bytes }) => sum + bytes, 0) / 1024 / 1024
    const { after: services, work } = reached('services-ready')
    return { services, work, page: reached('page-shown').after, memory }
  } finally {
    application.kill()
    await ended
  }
}

export const installedFigures: FigureGroup = {
  installed: () =>
    inFolder(async (folder) => {
      // Whoever installs it has a display already.
      const display = needsVirtualDisplay() ? await startVirtualDisplay(folder) : undefined
      const installed = { program: await unpacked(folder), home: folder, display: display?.environment }
      // The first start compiles the code and lays out the browser's profile.
      const { memory } = await start(installed, REST_MS)
      const starts: Start[] = []
      while (starts.length < STARTS) starts.push(await start(installed))
      display?.end()
      const middle = (part: keyof Start) => median(starts.map((one) => one[part]))
      return [
        { name: 'installed-main-process', value: middle('services'), unit: 'ms', goal: 300 },
        { name: 'installed-main-process-work', value: middle('work'), unit: 'ms of processor time' },
        { name: 'installed-start-to-usable-page', value: middle('page'), unit: 'ms' },
        { name: 'installed-memory-at-rest', value: memory, unit: 'MB' },
      ]
    }),
}
