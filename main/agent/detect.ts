import type { ProgramResult, Programs } from '../../platform/shell'
import { type AgentId, type AgentInstall, agentIds } from '../../shared/agent/agent-record'
import { AGENT_SETUP } from '../../shared/agent/agent-setup'
import { recordOf } from '../../shared/base/checks'
import { jsonIn } from '../../shared/base/json'

interface Agent {
  /** Where it may lie although the seller's terminal does not know it. */
  places: { windows: string[]; others: string[] }
  /** From what it says about its version. */
  version: (words: string[]) => string | undefined
  loginArguments: string[]
  isLoggedIn: (result: ProgramResult) => boolean
  howToLogIn: string
}

const agents: Readonly<Record<AgentId, Agent>> = {
  claude: {
    places: {
      windows: [
        String.raw`%USERPROFILE%\.local\bin\claude.exe`,
        String.raw`%LOCALAPPDATA%\Microsoft\WinGet\Links\claude.exe`,
        String.raw`%APPDATA%\npm\claude.cmd`,
      ],
      others: [
        '~/.local/bin/claude',
        '~/.claude/local/claude',
        '/opt/homebrew/bin/claude',
        '/usr/local/bin/claude',
      ],
    },
    version: (words) => words[0],
    loginArguments: ['auth', 'status'],
    isLoggedIn: ({ output }) => recordOf(jsonIn(output)).loggedIn === true,
    howToLogIn: '터미널에서 claude를 한 번 실행해 로그인한 뒤 다시 열어 주세요.',
  },
  codex: {
    places: {
      windows: [
        String.raw`%LOCALAPPDATA%\Programs\OpenAI\Codex\bin\codex.exe`,
        String.raw`%LOCALAPPDATA%\Microsoft\WinGet\Links\codex.exe`,
        String.raw`%APPDATA%\npm\codex.cmd`,
      ],
      others: [
        '/opt/homebrew/bin/codex',
        '/usr/local/bin/codex',
        '~/.local/bin/codex',
        '~/.npm-global/bin/codex',
      ],
    },
    version: (words) => words.at(-1),
    loginArguments: ['login', 'status'],
    isLoggedIn: ({ code }) => code === 0,
    howToLogIn: '터미널에서 codex login으로 ChatGPT 계정에 로그인한 뒤 다시 열어 주세요.',
  },
}

interface DetectionDeps {
  programs: Pick<Programs, 'find' | 'run'>
  platform: NodeJS.Platform
  home: string
  environment: Readonly<Record<string, string | undefined>>
}

/** Finds out which agents are installed on this computer, and whether the seller has logged in to them. */
export class AgentDetection {
  #known: AgentInstall[] | undefined
  #running: Promise<AgentInstall[]> | undefined

  constructor(private readonly deps: DetectionDeps) {}

  /** In the order of `agentIds`. `anew`: the seller may have installed one since. Never rejects. */
  readonly detectAgents = async (anew = false): Promise<AgentInstall[]> => {
    if (!anew && this.#known) return this.#known
    if (!anew && this.#running) return this.#running
    this.#known = undefined
    const run = this.#detectAll()
    this.#running = run
    const found = await run
    // An older run, which ends later, has not seen what the newest one has.
    if (this.#running === run) {
      this.#known = found
      this.#running = undefined
    }
    return found
  }

  async #detectAll(): Promise<AgentInstall[]> {
    const wanted = agentIds.map((id) => ({ name: id, places: this.#placesOf(agents[id]) }))
    const paths = await this.deps.programs.find(wanted)
    return Promise.all(agentIds.map((id, index) => this.#detect(id, paths[index])))
  }

  #placesOf({ places }: Agent): string[] {
    const { platform, home, environment } = this.deps
    if (platform !== 'win32') return places.others.map((place) => place.replace('~', home))
    const { USERPROFILE: profile = home } = environment
    const folders: Record<string, string> = {
      USERPROFILE: profile,
      LOCALAPPDATA: environment['LOCALAPPDATA'] || String.raw`${profile}\AppData\Local`,
      APPDATA: environment['APPDATA'] || String.raw`${profile}\AppData\Roaming`,
    }
    return places.windows.map((place) =>
      place.replace(/%(\w+)%/, (_whole, name: string) => folders[name] ?? ''),
    )
  }

  async #detect(id: AgentId, path: string | undefined): Promise<AgentInstall> {
    const { label } = AGENT_SETUP[id]
    if (path === undefined) return { id, label, installed: false }
    const { version, loginArguments, isLoggedIn, howToLogIn } = agents[id]
    const ask = (given: string[]) => this.deps.programs.run(path, given, { ownFolderFirst: true })
    const [said, login] = await Promise.all([ask(['--version']), ask(loginArguments)])
    const loggedIn = isLoggedIn(login)
    const word = said.code === 0 ? version(said.output.trim().split(/\s+/)) : undefined
    return {
      id,
      label,
      installed: true,
      path,
      ...(word && { version: word }),
      loggedIn,
      ...(!loggedIn && { message: howToLogIn }),
    }
  }
}
