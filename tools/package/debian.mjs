import { execFileSync } from 'node:child_process'
import { chmodSync, cpSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { application, icon, needTools, nodeProgram, run } from './common.mjs'

const parts = join(import.meta.dirname, 'debian')

/** The package for Debian and Ubuntu. Returns its path. */
export async function packageDebian({ to, version, work }) {
  needTools({ binutils: 'strip' })
  const tree = join(work, 'tree')
  const program = join(tree, 'usr/lib/kovela')
  mkdirSync(program, { recursive: true })
  await application(program, { os: 'linux', cpu: 'x64', programs: ['install-update'] })
  const node = join(program, 'node')
  nodeProgram('linux-x64', { work, to: node, application: program })
  run('strip', node)
  chmodSync(node, 0o755)

  const put = (from, at, mode = 0o644) => {
    mkdirSync(dirname(join(tree, at)), { recursive: true })
    cpSync(from, join(tree, at))
    chmodSync(join(tree, at), mode)
  }
  put(join(parts, 'kovela'), 'usr/bin/kovela', 0o755)
  put(join(parts, 'kovela.desktop'), 'usr/share/applications/kovela.desktop')
  put(icon, 'usr/share/icons/hicolor/256x256/apps/kovela.png')

  const [size] = execFileSync('du', ['-sk', join(tree, 'usr')], { encoding: 'utf8' }).split('\t')
  const control = readFileSync(join(parts, 'control'), 'utf8')
  mkdirSync(join(tree, 'DEBIAN'))
  writeFileSync(join(tree, 'DEBIAN/control'), control.replace('VERSION', version).replace('SIZE', size))
  run('chmod', '-R', 'go=rX', tree)
  const file = join(to, `kovela_${version}_amd64.deb`)
  // A trial installs it at once, so its size does not matter.
  const packed = process.env.KOVELA_QUICK_PACKAGE ? ['-Zgzip', '-z1'] : ['-Zxz']
  run('dpkg-deb', '--root-owner-group', ...packed, '--build', tree, file)
  return file
}
