import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { application, icon, needTools, nodeProgram, run } from './common.mjs'

const parts = join(import.meta.dirname, 'windows')

/** The installer for Windows. Returns its path. */
export async function packageWindows({ to, version, work }) {
  needTools({
    nsis: 'makensis',
    'gcc-mingw-w64-x86-64-win32': 'x86_64-w64-mingw32-gcc',
    icoutils: 'icotool',
    imagemagick: 'identify',
  })
  const stage = join(work, 'stage')
  const program = join(stage, 'program')
  mkdirSync(program, { recursive: true })
  // The launcher keeps the key. The library would need a system file that a new Windows may lack.
  await application(program, { os: 'win32', cpu: 'x64', keyring: false })
  // Later versions of Node do not start in Debian's Wine.
  const target = process.env.KOVELA_FOR_WINE ? 'win32-x64-wine' : 'win32-x64'
  nodeProgram(target, { work, to: join(program, 'node.exe'), application: program })

  const sizes = [16, 24, 32, 48, 64].map((size) => {
    const file = join(work, `${size}.png`)
    run('convert-im6.q16', icon, '-resize', `${size}x${size}`, file)
    return file
  })
  run('icotool', '-c', '-o', join(work, 'kovela.ico'), ...sizes, `--raw=${icon}`)

  const object = join(work, 'launcher.o')
  const numbers = `-DVERSION_NUMBERS=${version.replaceAll('.', ',')},0`
  const text = `-DVERSION_TEXT=\\"${version}\\"`
  run(
    'x86_64-w64-mingw32-windres',
    `-I${work}`,
    `-I${parts}`,
    numbers,
    text,
    join(parts, 'launcher.rc'),
    object,
  )
  const flags = ['-std=c17', '-O2', '-s', '-Wall', '-Werror', '-mwindows', '-municode']
  const libraries = ['-lcrypt32', '-o', join(stage, 'kovela.exe')]
  run('x86_64-w64-mingw32-gcc', ...flags, join(parts, 'launcher.c'), object, ...libraries)

  const file = join(to, `kovela-${version}-setup.exe`)
  const values = { VERSION: version, STAGE: stage, ICON: join(work, 'kovela.ico'), OUT: file }
  const defined = Object.entries(values).map(([name, value]) => `-D${name}=${value}`)
  run('makensis', '-V2', '-INPUTCHARSET', 'UTF8', ...defined, join(parts, 'installer.nsi'))
  return file
}
