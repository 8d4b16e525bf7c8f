import { chmodSync, mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { DesktopPrograms } from '../../platform/desktop/programs/programs'
import { openAgentSetup } from './setup'

let home: string
let files: string[]
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'setup-'))
  files = []
})
afterEach(() => rmSync(home, { recursive: true }))

const open = (platform: NodeJS.Platform, agent: 'claude' | 'codex', mode: 'install' | 'login') =>
  openAgentSetup(
    { platform, folder: join(home, 'scripts'), runInTerminal: async (file) => void files.push(file) },
    agent,
    mode,
  )

/** Programs that stand where the script looks first. */
function put(programs: Record<string, string>) {
  const folder = join(home, '.local/bin')
  mkdirSync(folder, { recursive: true })
  for (const [name, script] of Object.entries(programs)) {
    writeFileSync(join(folder, name), `#!/bin/sh\n${script}\n`)
    chmodSync(join(folder, name), 0o755)
  }
}

const INSTALLER = 'echo "installed $CODEX_NON_INTERACTIVE"'
/** Writes this to the file that is named after -o. */
const download = (script: string) =>
  `echo "$*" >> "$HOME/asked"; while [ "$1" != -o ]; do shift; done; printf '%s' '${script}' > "$2"`

test.skipIf(process.platform === 'win32').each<[string, Record<string, string>, string[]]>([
  ['works', {}, ['installed 1', 'ChatGPT 계정으로 로그인해', 'codex login', '[설치 확인]']],
  ['was not downloaded', { curl: 'exit 22' }, ['설치에 실패했습니다.']],
  ['came empty', { curl: download('') }, ['설치에 실패했습니다.']],
  ['fails', { curl: download('exit 3') }, ['설치에 실패했습니다.']],
  ['brings a program of somebody else', { codesign: 'exit 1' }, ['installed 1', '설치에 실패했습니다.']],
])('an installer that %s', async (_case, changed, expected) => {
  put({
    clear: '',
    curl: download(INSTALLER),
    codesign: 'echo "$*" >> "$HOME/asked"',
    codex: 'echo "codex $*"',
    ...changed,
  })
  await open('darwin', 'codex', 'install')
  const [file = ''] = files
  expect(statSync(file).mode & 0o777).toBe(0o755)
  const result = await new DesktopPrograms().run(file, [], { environment: { HOME: home, TMPDIR: home } })
  const shown = [
    ...result.output.matchAll(
      /installed 1|설치에 실패했습니다\.|ChatGPT 계정으로 로그인해|codex login|\[설치 확인\]/g,
    ),
  ]
  expect(shown.map(([text]) => text)).toEqual(expected)
  if (expected.length < 4) expect(result.code).toBe(1)
  else {
    const [asked, signature] = readFileSync(join(home, 'asked'), 'utf8').split('\n')
    expect(asked).toMatch(/^--proto =https -fsSL -o \S+ https:\/\/chatgpt\.com\/codex\/install\.sh$/)
    expect(signature).toBe(`--verify --strict -R=anchor apple generic ${join(home, '.local/bin/codex')}`)
  }
})

test('on Windows the script can be read by its old PowerShell', async () => {
  await open('win32', 'claude', 'install')
  await open('win32', 'claude', 'login')
  const [install = '', login = ''] = files.map((file) => readFileSync(file, 'utf8'))
  expect(files[0]).toBe(join(home, 'scripts/claude-install.ps1'))
  for (const script of [install, login]) {
    expect(script.startsWith('\u{FEFF}$Host')).toBe(true)
    expect(script.split('\n').every((line) => line === '' || line.endsWith('\r'))).toBe(true)
  }
  expect(install).toContain("--proto '=https' -fsSL -o $installer https://claude.ai/install.ps1")
  expect(login).not.toContain('install')
  expect(install + login).not.toContain('CODEX')
})

test('says what to do where no terminal opens', async () => {
  await expect(open('linux', 'claude', 'install')).rejects.toThrow('자동 설치를 지원하지 않습니다')
  const runInTerminal = vi.fn(() => Promise.reject(new Error('ended with 1')))
  const setup = openAgentSetup({ platform: 'win32', folder: home, runInTerminal }, 'claude', 'login')
  await expect(setup).rejects.toThrow('PowerShell 창을 열지 못했습니다. 아래 명령을 직접 실행해 주세요.')
})
