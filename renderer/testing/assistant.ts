import type { AgentInstall } from '../../shared/agent/agent-record'
import type { Handlers } from '../../shared/bridge-contract'
import { DEFAULT_MCP_PORT } from '../../shared/mcp/connection'
import type { FakeBackend } from './fake-backend'

/** The AI programs of the seller's computer, and the server for them. */
export interface Assistant {
  installs: AgentInstall[]
  token: string
  tokenPersistent: boolean
  /** Why the server can't start. */
  serverError?: string
}

export const someAssistant = (): Assistant => ({
  installs: [
    { id: 'claude', label: 'Claude Code', installed: true, loggedIn: true, version: '2.1.4' },
    { id: 'codex', label: 'Codex', installed: false },
  ],
  token: 'w7hT0kq3Vn5sYb2RzJ8mLxP4cD9fGa1eKuQ6oIiNtE0',
  tokenPersistent: true,
})

export function assistantHandlers(backend: FakeBackend) {
  const { assistant } = backend
  const status = () => {
    const { mcpEnabled: enabled = false, mcpPort: port = DEFAULT_MCP_PORT } = backend.settings
    const { serverError: error, tokenPersistent } = assistant
    const running = enabled && error === undefined
    return { enabled, running, port, url: `http://127.0.0.1:${port}/mcp`, error, tokenPersistent }
  }
  return {
    mcp: {
      status,
      connection: () => ({
        url: status().url,
        token: assistant.token,
        bridge: {
          command: String.raw`C:\Users\선달\AppData\Local\Programs\kovela\program\node.exe`,
          args: [String.raw`C:\Users\선달\AppData\Local\Programs\kovela\program\mcp-bridge.js`],
          env: { KOVELA_MCP_URL: status().url, KOVELA_MCP_TOKEN: assistant.token },
        },
      }),
      regenerateToken() {
        assistant.token = `new-${assistant.token}`
        return status()
      },
    },
    agent: {
      detect: () => assistant.installs,
      setup: () => ({ mode: 'install' }),
      conversations: () => [],
      send: () => ({ turnId: 'turn-1' }),
      cancel: () => {},
      reset: () => {},
      confirmReply: () => {},
    },
  } satisfies { [Space in keyof Handlers]?: Partial<Handlers[Space]> }
}
