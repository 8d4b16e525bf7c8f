import { call, event, flag, planned, text } from './define'

export const mcp = {
  status: planned(call<() => unknown>([])),
  connection: planned(call<() => unknown>([])),
  regenerateToken: planned(call<() => unknown>([])),
}

export const agent = {
  detect: planned(call<() => unknown>([])),
  setup: planned(call<(agentId: string) => unknown>([text])),
  send: planned(call<(agentId: string, prompt: string) => unknown>([text, text])),
  cancel: planned(call<(agentId: string) => void>([text])),
  reset: planned(call<(agentId: string) => void>([text])),
  confirmReply: planned(call<(requestId: string, approved: boolean) => void>([text, flag])),
  onEvent: event<unknown>('agent:event'),
  onConfirm: event<unknown>('agent:confirm'),
}
