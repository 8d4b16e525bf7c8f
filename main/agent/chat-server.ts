import { existsSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { writeState } from '../base/state-file'
import type { KovelaMcpHttpServer } from '../mcp/server'

interface ChatServerDeps {
  server: Pick<KovelaMcpHttpServer, 'status' | 'start'>
  newToken: () => string
  /** For the agents' files. */
  folder: string
}

/** What an agent needs to reach our tools. */
export interface ChatMcp {
  mcpConfigPath: string
  /** Agents keep their conversations by the folder they run in, so it must not change. */
  workspacePath: string
  mcpUrl: string
  token: string
}

/** The way from the assistant's agents to our tools. It runs from the first question on, whatever the settings say. */
export class ChatServer {
  #token = ''
  /** The token that the file for Claude Code holds. */
  #written: string | undefined
  #opening: Promise<ChatMcp> | undefined

  constructor(private readonly deps: ChatServerDeps) {}

  /** Two agents that are asked at once share the start. */
  readonly ensureChatMcp = (): Promise<ChatMcp> => {
    this.#opening ??= this.#open().finally(() => {
      this.#opening = undefined
    })
    return this.#opening
  }

  async #open(): Promise<ChatMcp> {
    const { server, newToken, folder } = this.deps
    if (!server.status().running) {
      const token = newToken()
      if (!(await server.start(0, token))) {
        throw new Error(server.status().error ?? '내부 AI 연결 서버를 시작하지 못했습니다.')
      }
      this.#token = token
    }
    const { url } = server.status()
    const mcpConfigPath = join(folder, 'mcp.json')
    const workspacePath = join(folder, 'workspace')
    mkdirSync(workspacePath, { recursive: true })
    // It may have failed the last time, or somebody has deleted it.
    if (this.#written !== this.#token || !existsSync(mcpConfigPath)) {
      const headers = { Authorization: `Bearer ${this.#token}` }
      writeState(mcpConfigPath, { mcpServers: { kovela: { type: 'http', url, headers } } })
      this.#written = this.#token
    }
    return { mcpConfigPath, workspacePath, mcpUrl: url, token: this.#token }
  }
}
