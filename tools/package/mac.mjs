import { execFileSync } from 'node:child_process'
import { cpSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { application, icon, needTools, nodeProgram, root, run } from './common.mjs'

const parts = join(import.meta.dirname, 'mac')

/** The program that starts Node and has the icon in the menu bar, for one kind of Mac. */
export function buildHost(cpu, to) {
  needTools({ clang: 'clang', lld: 'lld', llvm: 'llvm-config' })
  run('sh', join(parts, 'build.sh'), cpu === 'x64' ? 'x86_64' : cpu, to)
}

/** The application for one kind of Mac, zipped. Returns its path. */
async function packageFor(cpu, { to, version, work }) {
  const folder = join(work, cpu)
  const contents = join(folder, 'Kovela.app/Contents')
  const resources = join(contents, 'Resources')
  for (const part of ['MacOS', 'Resources/program']) mkdirSync(join(contents, part), { recursive: true })
  const program = join(resources, 'program')
  await application(program, { os: 'darwin', cpu })
  nodeProgram(`darwin-${cpu}`, { work, to: join(contents, 'MacOS/node'), application: program })
  buildHost(cpu, join(contents, 'MacOS/kovela'))
  cpSync(join(root, 'assets/tray'), resources, { recursive: true })
  cpSync(join(parts, 'ko.lproj'), join(resources, 'ko.lproj'), { recursive: true })
  const description = readFileSync(join(parts, 'Info.plist'), 'utf8')
  writeFileSync(join(contents, 'Info.plist'), description.replaceAll('VERSION', version))
  run('png2icns', join(resources, 'kovela.icns'), icon)
  const file = join(to, `kovela-${version}-mac-${cpu}.zip`)
  rmSync(file, { force: true })
  execFileSync('zip', ['-qry9', file, 'Kovela.app'], { cwd: folder, stdio: 'inherit' })
  return file
}

export async function packageMac(options) {
  needTools({ icnsutils: 'png2icns', zip: 'zip' })
  return [await packageFor('arm64', options), await packageFor('x64', options)]
}
