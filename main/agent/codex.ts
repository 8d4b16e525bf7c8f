import { recordOf } from '../../shared/base/checks'
import { jsonIn } from '../../shared/base/json'
import { TOOL_LIMIT_SECONDS } from '../../shared/mcp/connection'
import { AGENT_SYSTEM_PROMPT } from './system-prompt'
import type { AgentCall, AgentStreamEvent } from './turn'

const TOKEN = 'KOVELA_AGENT_MCP_TOKEN'

/** Codex, with our tools and nothing else: none of its own tools, and no settings of the seller. */
export function codexCall({
  mcpUrl,
  token,
  sessionId,
}: {
  mcpUrl: string
  token: string
  sessionId: string | undefined
}): AgentCall {
  const settings = [
    'sandbox_mode="read-only"',
    'approval_policy="never"',
    'features.shell_tool=false',
    'web_search="disabled"',
    'features.view_image=false',
    'features.browser_use=false',
    'features.computer_use=false',
    'features.apps=false',
    'agents.enabled=false',
    'features.multi_agent=false',
    'features.sleep_tool=false',
    'features.image_generation=false',
    'features.plugins=false',
    'features.in_app_browser=false',
    'features.tool_suggest=false',
    `developer_instructions=${JSON.stringify(AGENT_SYSTEM_PROMPT)}`,
    `mcp_servers.kovela.url=${JSON.stringify(mcpUrl)}`,
    `mcp_servers.kovela.bearer_token_env_var="${TOKEN}"`,
    'mcp_servers.kovela.default_tools_approval_mode="approve"',
    `mcp_servers.kovela.tool_timeout_sec=${TOOL_LIMIT_SECONDS}`,
  ]
  return {
    arguments: [
      'exec',
      ...(sessionId ? ['resume', sessionId] : []),
      '--json',
      '--skip-git-repo-check',
      '--ignore-user-config',
      '--ignore-rules',
      ...settings.flatMap((setting) => ['-c', setting]),
      '-',
    ],
    environment: { [TOKEN]: token },
    parse: parseCodexLine,
  }
}

export function parseCodexLine(line: string): AgentStreamEvent[] {
  const { type, thread_id: thread, item, error, message } = recordOf(jsonIn(line))
  const { type: what, id, tool, text, status, error: itemError } = recordOf(item)
  const isTool = what === 'mcp_tool_call' && typeof id === 'string'
  switch (type) {
    case 'thread.started':
      return typeof thread === 'string' && thread ? [{ kind: 'session', sessionId: thread }] : []
    case 'item.started':
      return isTool && typeof tool === 'string' ? [{ kind: 'tool-start', toolUseId: id, tool }] : []
    case 'item.completed': {
      if (what === 'agent_message' && typeof text === 'string' && text) return [{ kind: 'text', text }]
      const failed = status !== 'completed' || (itemError !== undefined && itemError !== null)
      return isTool ? [{ kind: 'tool-end', toolUseId: id, error: failed }] : []
    }
    case 'turn.completed':
      return [{ kind: 'result', isError: false }]
    case 'turn.failed':
      return [failure(recordOf(error).message)]
    case 'error':
      return [failure(message)]
    default:
      return []
  }
}

const failure = (message: unknown): AgentStreamEvent => ({
  kind: 'result',
  isError: true,
  result: typeof message === 'string' && message ? message : undefined,
})
