import { call, event, flag, text } from './define'

export const mcp = {
  status: call<() => unknown>([]),
  connection: call<() => unknown>([]),
  regenerateToken: call<() => unknown>([]),
}

export const agent = {
  detect: call<() => unknown>([]),
  setup: call<(agentId: string) => unknown>([text]),
  send: call<(agentId: string, prompt: string) => unknown>([text, text]),
  cancel: call<(agentId: string) => void>([text]),
  reset: call<(agentId: string) => void>([text]),
  confirmReply: call<(requestId: string, approved: boolean) => void>([text, flag]),
  onEvent: event<unknown>('agent:event'),
  onConfirm: event<unknown>('agent:confirm'),
}
