import type {
  AgentConfirmRequest,
  AgentConversation,
  AgentEvent,
  AgentInstall,
  AgentSetupMode,
} from '../agent/agent-record'
import type { McpConnectionInfo, McpStatus } from '../mcp/connection'
import { anything, call, event, text } from './define'

export const mcp = {
  status: call<() => McpStatus>([]),
  connection: call<() => McpConnectionInfo>([]),
  regenerateToken: call<() => McpStatus>([]),
}

export const agent = {
  detect: call<() => AgentInstall[]>([]),
  setup: call<(agentId: string) => { mode: AgentSetupMode }>([text]),
  conversations: call<() => AgentConversation[]>([]),
  send: call<(agentId: string, prompt: string) => { turnId: string }>([text, text]),
  cancel: call<(agentId: string) => void>([text]),
  reset: call<(agentId: string) => void>([text]),
  // An answer that is not understood counts as a no, so it must reach the handler.
  confirmReply: call<(requestId: string, approved: unknown) => void>([text, anything]),
  onEvent: event<AgentEvent>('agent:event'),
  onConfirm: event<AgentConfirmRequest>('agent:confirm'),
  /** The question with this id ended without an answer. */
  onConfirmEnd: event<string>('agent:confirm-end'),
}
