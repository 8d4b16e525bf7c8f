import { join } from 'node:path'
import type { AgentId, AgentSetupMode } from '../../shared/agent/agent-record'
import { AGENT_SETUP } from '../../shared/agent/agent-setup'
import { writeStateBytes } from '../base/state-file'

type Mode = Exclude<AgentSetupMode, 'ready'>

/*
 * The seller sees in a terminal what is installed, and logs in there. An installer comes whole and over https before any
 * of it runs, and what it has installed must carry its maker's signature.
 */

const FAILED = '설치에 실패했습니다. 인터넷 연결을 확인하고 코벨라에서 다시 시도해 주세요.'
const KEEP_OPEN = '이 창을 닫지 마세요.'
const THEN_LOGIN = `설치가 끝나면 이어서 로그인 화면이 열립니다. ${KEEP_OPEN}`
const DONE = '끝났습니다. 코벨라로 돌아가 [설치 확인]을 눌러 주세요.'

const loginNote = (account: string) => `브라우저가 열리면 ${account} 계정으로 로그인해 주세요.`

function macScript(id: AgentId, mode: Mode): string {
  const { label, account, login, macInstaller, nonInteractiveEnv } = AGENT_SETUP[id]
  const quietly = nonInteractiveEnv ? `${nonInteractiveEnv}=1 ` : ''
  const begin = {
    install: [
      `echo "코벨라 — ${label} 설치"; echo "${THEN_LOGIN}"; echo`,
      'install() {',
      '  folder=$(mktemp -d) && trap \'rm -rf "$folder"\' EXIT || return 1',
      `  curl --proto '=https' -fsSL -o "$folder/install.sh" ${macInstaller.url} || return 1`,
      '  [ -s "$folder/install.sh" ] || return 1',
      `  ${quietly}${macInstaller.program} "$folder/install.sh" || return 1`,
      `  codesign --verify --strict -R='anchor apple generic' "$(command -v ${id})"`,
      '}',
      'if ! install; then',
      `  echo; echo "${FAILED}"`,
      '  read -r -p "Enter를 누르면 끝납니다." _; exit 1',
      'fi',
    ],
    login: [`echo "코벨라 — ${label} 로그인"; echo "${KEEP_OPEN}"`],
  }
  const lines = [
    '#!/bin/bash',
    'set -o pipefail',
    'export PATH="$HOME/.local/bin:/opt/homebrew/bin:/usr/local/bin:$PATH"',
    'clear',
    ...begin[mode],
    `echo; echo "${loginNote(account)}"`,
    login,
    `echo; echo "${DONE}"`,
    'read -r -p "Enter를 누르면 끝납니다." _',
  ]
  return `${lines.join('\n')}\n`
}

function windowsScript(id: AgentId, mode: Mode): string {
  const { label, account, login, winInstaller, nonInteractiveEnv } = AGENT_SETUP[id]
  const path = String.raw`$env:Path = "$env:USERPROFILE\.local\bin;$env:LOCALAPPDATA\Programs\OpenAI\Codex\bin;$env:Path"`
  const begin = {
    install: [
      `$Host.UI.RawUI.WindowTitle = '코벨라 — ${label} 설치'`,
      `Write-Host '${THEN_LOGIN}'`,
      'Write-Host',
      ...(nonInteractiveEnv ? [`$env:${nonInteractiveEnv} = '1'`] : []),
      String.raw`$folder = New-Item -ItemType Directory "$env:LOCALAPPDATA\kovela-setup-$([guid]::NewGuid())"`,
      String.raw`$installer = "$folder\install.ps1"`,
      `& "$env:SystemRoot\\System32\\curl.exe" --proto '=https' -fsSL -o $installer ${winInstaller}`,
      '$installed = $LASTEXITCODE -eq 0 -and (Get-Item $installer).Length -gt 0',
      'if ($installed) {',
      '  # Windows PowerShell takes a file without this mark for one in Korean Windows code.',
      '  [IO.File]::WriteAllText($installer, [IO.File]::ReadAllText($installer), [Text.Encoding]::UTF8)',
      '  # Installers end the PowerShell that runs them.',
      '  powershell -NoProfile -ExecutionPolicy Bypass -File $installer',
      '  $installed = $LASTEXITCODE -eq 0',
      '}',
      'Remove-Item -Recurse -Force $folder',
      path,
      'if ($installed) {',
      `  $program = Get-Command ${id} -CommandType Application -ErrorAction SilentlyContinue | Select-Object -First 1`,
      "  $installed = $program -and (Get-AuthenticodeSignature $program.Source).Status -eq 'Valid'",
      '}',
      'if (-not $installed) {',
      '  Write-Host',
      `  Write-Host '${FAILED}' -ForegroundColor Red`,
      "  Read-Host 'Enter를 누르면 끝납니다'",
      '  exit 1',
      '}',
    ],
    login: [`$Host.UI.RawUI.WindowTitle = '코벨라 — ${label} 로그인'`, `Write-Host '${KEEP_OPEN}'`, path],
  }
  const lines = [
    ...begin[mode],
    'Write-Host',
    `Write-Host '${loginNote(account)}'`,
    login,
    'Write-Host',
    `Write-Host '${DONE}'`,
    "Read-Host 'Enter를 누르면 끝납니다'",
  ]
  return `${lines.join('\r\n')}\r\n`
}

interface SetupDeps {
  platform: NodeJS.Platform
  /** For the scripts. */
  folder: string
  runInTerminal: (file: string) => Promise<void>
}

/** Opens a terminal that installs the agent or logs in to it. Rejects with a message for the seller. */
export async function openAgentSetup(
  { platform, folder, runInTerminal }: SetupDeps,
  id: AgentId,
  mode: Mode,
) {
  const [script, ending] =
    platform === 'darwin'
      ? [macScript(id, mode), 'command']
      : platform === 'win32'
        ? [`\u{FEFF}${windowsScript(id, mode)}`, 'ps1']
        : []
  if (script === undefined) {
    throw new Error('이 운영체제에서는 자동 설치를 지원하지 않습니다. 아래 명령을 직접 실행해 주세요.')
  }
  const file = join(folder, `${id}-${mode}.${ending}`)
  writeStateBytes(file, script, { mode: 0o755 })
  try {
    await runInTerminal(file)
  } catch (cause) {
    const name = platform === 'win32' ? 'PowerShell 창' : '터미널 창'
    throw new Error(`${name}을 열지 못했습니다. 아래 명령을 직접 실행해 주세요.`, { cause })
  }
}
