// Tries the Windows installer in Wine: it installs, starts, replaces a running copy, and uninstalls. There is no Edge in
// Wine, so the application ends with its message that it needs a browser.
import { execFileSync, spawn, spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { needTools, root } from './common.mjs'

const WINE = '/usr/lib/wine/wine64'
const LIMIT_MS = 120_000

async function until(what, holds) {
  const end = Date.now() + LIMIT_MS
  while (!holds()) {
    if (Date.now() > end) throw new Error(`Never happened: ${what}`)
    await new Promise((resolve) => setTimeout(resolve, 200))
  }
}

/** The pipes that Wine gives to a program from outside are none for Node, so another Node starts the bridge. */
const client = `
const bridge = require('node:child_process').spawn(process.execPath, ['mcp-bridge.js'])
bridge.stdout.on('data', (text) => require('node:fs').writeFileSync('C:\\\\said', text))
bridge.stdin.write('{"jsonrpc":"2.0","id":1,"method":"ping"}\\n')`

/** Runs in place of the application, which finds no browser here: it ends when it is asked to, and this file lets it. */
const resident = `
import { appendFileSync, existsSync } from 'node:fs'
const note = (text) => appendFileSync('C:\\\\heard', text)
note('started\\n')
process.stdin.on('data', (text) => {
  note(text)
  setInterval(() => existsSync('C:\\\\may-end') && process.exit(), 100)
})`

export async function tryPackage() {
  needTools({ wine64: WINE, xvfb: 'Xvfb' })
  const folder = mkdtempSync(join(tmpdir(), 'kovela-wine-'))
  const display = `:${90 + (process.pid % 900)}`
  const screen = spawn('Xvfb', [display, '-screen', '0', '1600x1000x24', '-nolisten', 'tcp'], {
    stdio: 'ignore',
  })
  const env = {
    ...process.env,
    DISPLAY: display,
    WINEPREFIX: join(folder, 'prefix'),
    WINEARCH: 'win64',
    WINEDEBUG: '-all',
    // Wine would ask whether it may install these.
    WINEDLLOVERRIDES: 'mscoree=;mshtml=',
  }
  const wine = (...args) => spawnSync(WINE, args, { env, stdio: 'ignore', timeout: LIMIT_MS }).status
  const start = (...args) => spawn(WINE, args, { env, stdio: 'ignore' })
  const ended = (program) => new Promise((resolve) => program.once('exit', resolve))
  const said = (what) => console.log(`ok ${what}`)
  try {
    const installers = ['0.9.0', '0.9.1'].map((version) => {
      execFileSync(
        process.execPath,
        ['tools/package/package.mjs', 'windows', '--never-updated', `--to=${folder}`],
        {
          cwd: root,
          stdio: ['ignore', 'ignore', 'inherit'],
          env: { ...process.env, KOVELA_VERSION: version, KOVELA_FOR_WINE: 'yes' },
        },
      )
      return join(folder, `kovela-${version}-setup.exe`)
    })
    // Node refuses to start on the Windows that Wine plays at first.
    wine('winecfg', '-v', 'win10')
    const home = join(env.WINEPREFIX, 'drive_c/users', process.env.USER || 'root')
    const installed = join(home, 'AppData/Local/Programs/kovela')
    const has = (text) =>
      existsSync(join(installed, 'program/main.js')) &&
      readFileSync(join(installed, 'program/main.js'), 'utf8').includes(text)

    if (wine(installers[0], '/S') !== 0 || !has('0.9.0')) throw new Error('It was not installed')
    said('installed 0.9.0')

    const data = join(home, 'AppData/Roaming/kovela-app')
    const copy = start(join(installed, 'kovela.exe'))
    await until('its data folder', () => existsSync(data))
    const errors = join(installed, 'errors.txt')
    await until('its word on the missing browser', () =>
      existsSync(errors) ? readFileSync(errors, 'utf8').includes('Chrome') : copy.exitCode !== null,
    )
    said('started')

    // An AI program speaks with the application through our node.exe, which Windows can't replace while it runs.
    const drive = join(env.WINEPREFIX, 'drive_c')
    writeFileSync(join(drive, 'client.cjs'), client)
    writeFileSync(join(drive, 'nothing'), '')
    const saidToClient = join(drive, 'said')
    spawn(WINE, ['cmd', '/c', 'node.exe C:\\client.cjs < C:\\nothing > C:\\out'], {
      env: { ...env, KOVELA_MCP_URL: 'http://127.0.0.1:9/mcp', KOVELA_MCP_TOKEN: 'token' },
      cwd: join(installed, 'program'),
      stdio: 'ignore',
    })
    await until('an answer to the AI program', () => existsSync(saidToClient))

    mkdirSync(data, { recursive: true })
    writeFileSync(join(data, 'kept'), '')
    if (wine(installers[1], '/S') !== 0 || !has('0.9.1')) throw new Error('It was not replaced')
    said('replaced by 0.9.1, while an AI program used it')

    const [heard, mayEnd] = [join(drive, 'heard'), join(drive, 'may-end')]
    const open = async () => {
      for (const file of [heard, mayEnd, errors]) rmSync(file, { force: true })
      writeFileSync(join(installed, 'program/main.js'), `${resident}\n// 0.9.1`)
      start(join(installed, 'kovela.exe'))
      await until('its start', () => existsSync(heard))
    }
    const isAsked = () => readFileSync(heard, 'utf8').includes('give way')

    await open()
    const vain = ended(start(installers[0], '/S'))
    await until('the question to quit', isAsked)
    rmSync(join(installed, 'program.new'), { recursive: true })
    writeFileSync(mayEnd, '')
    if ((await vain) !== 3 || !has('0.9.1')) throw new Error('The old version did not come back')
    await until('its next start', () => readFileSync(heard, 'utf8').split('started').length === 3)
    said('kept the old version when a virus scanner took the new one away, and started it again')

    // The copy that was started again runs, and may end. The second installer deletes what that start has written.
    const startedAgain = until('a start by the first of two', () => existsSync(errors))
    const codes = await Promise.all([0, 1].map((at) => ended(start(installers[at], '/S'))))
    if (codes.join() !== '0,0' || has('may-end')) throw new Error(`Two at once ended with ${codes.join()}`)
    await startedAgain
    said('installed by two installers at once, and started again what they had closed')

    wine(join(installed, 'uninstall.exe'), '/S')
    // The uninstaller goes on in a copy of itself.
    await until('its end', () => !existsSync(join(installed, 'program')))
    if (!existsSync(join(data, 'kept'))) throw new Error('The data has gone')
    said('uninstalled, with the data left alone')
  } finally {
    spawnSync('/usr/lib/wine/wineserver64', ['-k'], { env, stdio: 'ignore' })
    screen.kill()
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}

if (process.argv[1] === import.meta.filename) await tryPackage()
