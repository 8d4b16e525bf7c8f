// Tries the Debian package as a person would use it: installs it, starts it, lets it update itself, and removes it.
// Needs root, on a machine that may have the package installed and removed.
import { execFileSync, spawn } from 'node:child_process'
import { createPublicKey, generateKeyPairSync } from 'node:crypto'
import { createReadStream, existsSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:https'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { generate } from 'selfsigned'
import { needTools, root, run } from './common.mjs'
import { signPackage } from './feed.mjs'

const OLD = '0.9.0'
const NEW = '0.9.1'
const LIMIT_MS = 240_000

async function until(what, holds) {
  const end = Date.now() + LIMIT_MS
  for (;;) {
    const value = await holds()
    if (value) return value
    if (Date.now() > end) throw new Error(`Never happened: ${what}`)
    await new Promise((resolve) => setTimeout(resolve, 100))
  }
}

const output = (program, ...args) => {
  try {
    return execFileSync(program, args, { encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'] })
  } catch {
    return ''
  }
}
const installedVersion = () => output('dpkg-query', '-W', '-f=${Status} ${Version}', 'kovela')

/** Serves the folder as the release feed, over https with a certificate of its own. */
async function serveFeed(folder) {
  const { private: key, cert } = await generate([{ name: 'commonName', value: 'localhost' }], {
    extensions: [{ name: 'subjectAltName', altNames: [{ type: 2, value: 'localhost' }] }],
  })
  const certificate = join(folder, 'certificate.pem')
  writeFileSync(certificate, cert)
  const asked = []
  const server = createServer({ key, cert }, ({ url }, response) => {
    asked.push(url)
    const file = join(folder, url.slice(1))
    if (existsSync(file)) createReadStream(file).pipe(response)
    else response.writeHead(404).end()
  })
  await new Promise((resolve) => server.listen(0, '127.0.0.1', resolve))
  return { address: `https://localhost:${server.address().port}/`, certificate, asked, server }
}

/** Starts a program with a display and a home of its own, and returns it with the time to its window. */
async function start(program, args, home, environment = {}) {
  const begun = Date.now()
  const child = spawn(program, args, {
    stdio: ['ignore', 'inherit', 'inherit'],
    env: { ...process.env, HOME: home, XDG_CONFIG_HOME: join(home, '.config'), ...environment },
  })
  const ended = new Promise((resolve) => child.once('exit', resolve))
  await until('its window', () => output('xwininfo', '-root', '-tree').includes('코벨라'))
  const milliseconds = Date.now() - begun
  return {
    milliseconds,
    async quit() {
      child.kill('SIGTERM')
      await ended
    },
  }
}

export async function tryPackage() {
  needTools({ 'x11-utils': 'xwininfo', xvfb: 'Xvfb' })
  if (installedVersion().includes('ok installed')) throw new Error('kovela is installed here already')
  const folder = mkdtempSync(join(tmpdir(), 'kovela-try-'))
  const home = join(folder, 'home')
  const data = join(home, '.config/kovela-app')
  const feed = await serveFeed(folder)
  const display = `:${90 + (process.pid % 900)}`
  const screen = spawn('Xvfb', [display, '-screen', '0', '1600x1000x24', '-nolisten', 'tcp'], {
    stdio: 'ignore',
  })
  process.env.DISPLAY = display
  const said = (what) => console.log(`ok ${what}`)
  try {
    const { privateKey } = generateKeyPairSync('ed25519')
    const key = createPublicKey(privateKey).export({ format: 'der', type: 'spki' }).toString('base64')
    for (const version of [OLD, NEW]) {
      execFileSync(process.execPath, ['tools/package/package.mjs', 'debian', `--to=${folder}`], {
        cwd: root,
        stdio: ['ignore', 'ignore', 'inherit'],
        env: {
          ...process.env,
          KOVELA_VERSION: version,
          KOVELA_UPDATE_KEYS: key,
          KOVELA_UPDATE_FEED: feed.address,
          KOVELA_QUICK_PACKAGE: 'yes',
        },
      })
    }
    signPackage(join(folder, `kovela_${NEW}_amd64.deb`), privateKey)
    const install = [
      'install',
      '-y',
      '-qq',
      '--no-install-recommends',
      join(folder, `kovela_${OLD}_amd64.deb`),
    ]
    execFileSync('apt-get', install, { stdio: ['ignore', 'ignore', 'inherit'] })
    said(`installed ${installedVersion()}`)

    const trust = { NODE_EXTRA_CA_CERTS: feed.certificate }
    const first = await start('kovela', [], home, trust)
    said(`started ${first.milliseconds} ms`)
    await until('the download', () => existsSync(join(data, `updates/kovela_${NEW}_amd64.deb`)))
    const before = readdirSync(data).filter((name) => name !== 'updates')
    await first.quit()
    await until('the installation', () => installedVersion().endsWith(`ok installed ${NEW}`))
    said(`update-installed ${installedVersion()}`)

    const later = await start('kovela', [], home, trust)
    const checks = feed.asked.length
    await until('a look for something newer', () => feed.asked.length > checks)
    await later.quit()
    if (feed.asked.filter((url) => url.endsWith('.deb')).length !== 1)
      throw new Error('It was downloaded twice')
    said('up-to-date')

    run('apt-get', 'remove', '-y', '-qq', 'kovela')
    const missing = before.filter((name) => !existsSync(join(data, name)))
    if (existsSync('/usr/lib/kovela') || missing.length > 0)
      throw new Error(`Not as it should be: ${missing.join()}`)
    said('removed, with the data left alone')
  } finally {
    if (installedVersion().includes('ok installed')) run('apt-get', 'remove', '-y', '-qq', 'kovela')
    feed.server.close()
    feed.server.closeAllConnections()
    screen.kill()
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}

if (process.argv[1] === import.meta.filename) await tryPackage()
