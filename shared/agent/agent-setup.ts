import type { AgentId } from './agent-record'

interface AgentSetup {
  id: AgentId
  label: string
  /** Whose account the seller logs in with. */
  account: string
  subscription: string
  pricingUrl: string
  /** The maker's script that installs it, and the program that runs it. */
  macInstaller: { url: string; program: 'bash' | 'sh' }
  winInstaller: string
  /** Keeps the installer from asking. */
  nonInteractiveEnv?: string
  login: string
}

export const AGENT_SETUP: Readonly<Record<AgentId, AgentSetup>> = {
  claude: {
    id: 'claude',
    label: 'Claude Code',
    account: 'Claude',
    subscription: 'Claude 유료 구독(Pro 이상)이 필요합니다. 무료 플랜으로는 쓸 수 없습니다.',
    pricingUrl: 'https://claude.com/pricing',
    macInstaller: { url: 'https://claude.ai/install.sh', program: 'bash' },
    winInstaller: 'https://claude.ai/install.ps1',
    login: 'claude auth login',
  },
  codex: {
    id: 'codex',
    label: 'Codex',
    account: 'ChatGPT',
    subscription: 'ChatGPT 유료 구독(Plus 이상)이 필요합니다.',
    pricingUrl: 'https://chatgpt.com/pricing',
    macInstaller: { url: 'https://chatgpt.com/codex/install.sh', program: 'sh' },
    winInstaller: 'https://chatgpt.com/codex/install.ps1',
    nonInteractiveEnv: 'CODEX_NON_INTERACTIVE',
    login: 'codex login',
  },
}

/** What a person types to install it. */
export function installCommand({ macInstaller, winInstaller }: AgentSetup, platform: string): string {
  return platform === 'win32'
    ? `powershell -ExecutionPolicy ByPass -c "irm ${winInstaller} | iex"`
    : `curl -fsSL ${macInstaller.url} | ${macInstaller.program}`
}
