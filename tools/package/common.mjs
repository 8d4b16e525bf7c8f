// What the packages of all systems have in common.
import { execFileSync, spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { build } from 'esbuild'

export const root = join(import.meta.dirname, '../..')
export const icon = join(root, 'assets/icon.png')

/** Runs a program to its end and shows what it writes. Throws when it fails. */
export const run = (program, ...args) =>
  execFileSync(program, args, { cwd: root, stdio: ['ignore', 'inherit', 'inherit'] })

const isInstalled = (program) => !spawnSync(program, ['--version'], { stdio: 'ignore' }).error

/** Installs what the packager needs; `programs` names a program of each Debian package. */
export function needTools(programs) {
  const missing = Object.keys(programs).filter((name) => !isInstalled(programs[name]))
  if (missing.length === 0) return
  const command = ['apt-get', 'install', '-y', '-qq', '--no-install-recommends', ...missing]
  if (process.getuid?.() !== 0) throw new Error(`Please run this first: sudo ${command.join(' ')}`)
  console.log(`Installing ${missing.join(', ')} …`)
  const quiet = {
    stdio: ['ignore', 'ignore', 'inherit'],
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
  }
  execFileSync('apt-get', ['update', '-qq'], quiet)
  execFileSync(command[0], command.slice(1), quiet)
}

/** Unpacks what the registry has of Node for this system. The version and the hash are pinned. */
function unpackNode(target, work) {
  const programs = JSON.parse(readFileSync(join(import.meta.dirname, 'node-programs.json'), 'utf8'))
  const { package: name, version, integrity } = programs[target]
  const folder = mkdtempSync(join(work, 'node-'))
  run('npm', 'pack', '--silent', '--pack-destination', folder, `${name}@${version}`)
  const archive = join(folder, readdirSync(folder)[0])
  const hash = `sha512-${createHash('sha512').update(readFileSync(archive)).digest('base64')}`
  if (hash !== integrity) throw new Error(`${name}@${version} is not what it was: ${hash}`)
  run('tar', 'xzf', archive, '-C', folder)
  return join(folder, 'package')
}

/** Puts Node's own program for another system at `to`, and its licence beside the application. */
export function nodeProgram(target, { work, to, application: folder }) {
  const unpacked = unpackNode(target, work)
  cpSync(join(unpacked, 'bin', target.startsWith('win32') ? 'node.exe' : 'node'), to)
  const own = join(unpacked, 'LICENSE')
  // The package for Windows comes without the text.
  const licence = existsSync(own) ? own : join(unpackNode('linux-x64', work), 'LICENSE')
  cpSync(licence, join(folder, 'licences/Node.js.txt'))
}

/** Puts the application into one folder, bundled with its libraries. The key store's native part stands beside it. */
export async function application(folder, { os, cpu, keyring = true, programs = [] }) {
  // Two packages may be made at the same time.
  const release = `out-release-${process.pid}`
  run(process.execPath, 'tools/build.mjs', '--release', `--to=${release}`)
  await build({
    absWorkingDir: root,
    entryPoints: ['main', 'mcp-bridge', ...programs].map((name) => `${release}/${name}.js`),
    outdir: folder,
    bundle: true,
    splitting: true,
    format: 'esm',
    platform: 'node',
    target: 'node20.19',
    charset: 'utf8',
    minifySyntax: true,
    external: ['@napi-rs/keyring'],
    // Some libraries still load others with `require`.
    banner: {
      js: "import { createRequire } from 'node:module'; const require = createRequire(import.meta.url);",
    },
    logLevel: 'error',
  })
  const licences = join(folder, 'licences')
  mkdirSync(licences)
  cpSync(join(root, 'node_modules/pretendard/dist/LICENSE.txt'), join(licences, 'Pretendard.txt'))
  for (const part of ['page', 'assets']) {
    const from = join(root, release, part)
    if (existsSync(from)) cpSync(from, join(folder, part), { recursive: true })
  }
  rmSync(join(root, release), { recursive: true })
  const dependencies = keyring ? { '@napi-rs/keyring': versionOf('@napi-rs/keyring') } : {}
  writeFileSync(join(folder, 'package.json'), JSON.stringify({ type: 'module', dependencies }))
  if (!keyring) return
  const libc = os === 'linux' ? ['--libc=glibc'] : []
  const quiet = ['--ignore-scripts', '--no-audit', '--no-fund', '--no-package-lock', '--silent']
  run('npm', 'install', '--prefix', folder, `--os=${os}`, `--cpu=${cpu}`, ...libc, ...quiet)
  rmSync(join(folder, 'node_modules/.package-lock.json'), { force: true })
}

const versionOf = (name) =>
  JSON.parse(readFileSync(join(root, 'node_modules', name, 'package.json'), 'utf8')).version
