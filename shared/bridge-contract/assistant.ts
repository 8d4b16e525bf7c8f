import type { AgentConfirmRequest, AgentEvent, AgentInstall, AgentSetupMode } from '../agent/agent-record'
import type { McpConnectionInfo, McpStatus } from '../mcp/connection'
import { anything, call, event, planned, text } from './define'

export const mcp = {
  status: call<() => McpStatus>([]),
  connection: call<() => McpConnectionInfo>([]),
  regenerateToken: call<() => McpStatus>([]),
}

export const agent = {
  detect: planned(call<() => AgentInstall[]>([])),
  setup: planned(call<(agentId: string) => { mode: AgentSetupMode }>([text])),
  send: planned(call<(agentId: string, prompt: string) => { turnId: string }>([text, text])),
  cancel: planned(call<(agentId: string) => void>([text])),
  reset: planned(call<(agentId: string) => void>([text])),
  // An answer that is not understood counts as a no, so it must reach the handler.
  confirmReply: planned(call<(requestId: string, approved: unknown) => void>([text, anything])),
  onEvent: event<AgentEvent>('agent:event'),
  onConfirm: event<AgentConfirmRequest>('agent:confirm'),
}
