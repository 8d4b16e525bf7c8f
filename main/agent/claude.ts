import { isRecord, recordOf } from '../../shared/base/checks'
import { jsonIn } from '../../shared/base/json'
import { TOOL_LIMIT_SECONDS } from '../../shared/mcp/connection'
import { AGENT_SYSTEM_PROMPT } from './system-prompt'
import type { AgentCall, AgentStreamEvent } from './turn'

/** Claude Code, with our tools and nothing else: none of its own tools, and no settings of the seller. */
export const claudeCall = ({
  mcpConfigPath,
  sessionId,
}: {
  mcpConfigPath: string
  sessionId: string | undefined
}): AgentCall => ({
  arguments: [
    '-p',
    '--output-format',
    'stream-json',
    '--verbose',
    '--include-partial-messages',
    '--mcp-config',
    mcpConfigPath,
    '--strict-mcp-config',
    '--tools',
    '',
    '--allowedTools',
    'mcp__kovela',
    '--setting-sources',
    '',
    '--system-prompt',
    AGENT_SYSTEM_PROMPT,
    ...(sessionId ? ['--resume', sessionId] : []),
  ],
  environment: { MCP_TOOL_TIMEOUT: `${TOOL_LIMIT_SECONDS * 1000}` },
  parse: parseClaudeLine,
})

export function parseClaudeLine(line: string): AgentStreamEvent[] {
  const { type, subtype, session_id: session, event, message, ...result } = recordOf(jsonIn(line))
  const sessionId = typeof session === 'string' && session ? session : undefined
  switch (type) {
    case 'system':
      return subtype === 'init' && sessionId ? [{ kind: 'session', sessionId }] : []
    case 'stream_event': {
      const { type: what, delta } = recordOf(event)
      const { type: form, text } = recordOf(delta)
      const isText = what === 'content_block_delta' && form === 'text_delta'
      return isText && typeof text === 'string' && text ? [{ kind: 'text', text }] : []
    }
    // The text of whole messages has come in pieces before.
    case 'assistant':
      return partsOf(message, 'tool_use').flatMap(({ id, name }) =>
        typeof id === 'string' && typeof name === 'string'
          ? [{ kind: 'tool-start' as const, toolUseId: id, tool: name }]
          : [],
      )
    case 'user':
      return partsOf(message, 'tool_result').flatMap(({ tool_use_id: id, is_error: error }) =>
        typeof id === 'string' ? [{ kind: 'tool-end' as const, toolUseId: id, error: error === true }] : [],
      )
    case 'result': {
      const isError = result['is_error'] === true || (typeof subtype === 'string' && subtype !== 'success')
      return [{ kind: 'result', sessionId, isError, result: resultText(result) }]
    }
    default:
      return []
  }
}

function partsOf(message: unknown, type: string): Record<string, unknown>[] {
  const { content } = recordOf(message)
  return (Array.isArray(content) ? content : []).filter(
    (part): part is Record<string, unknown> => isRecord(part) && part['type'] === type,
  )
}

function resultText({ result, errors }: Record<string, unknown>): string | undefined {
  if (typeof result === 'string') return result
  const texts = Array.isArray(errors) ? errors.filter((one) => typeof one === 'string') : []
  return texts.join('; ') || undefined
}
