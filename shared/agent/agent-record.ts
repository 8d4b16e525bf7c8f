/** The programs of the seller that the assistant can talk through, in the order in which they are shown. */
export const agentIds = ['claude', 'codex'] as const
export type AgentId = (typeof agentIds)[number]

export interface AgentInstall {
  id: AgentId
  label: string
  installed: boolean
  /** These are there when it is installed. */
  path?: string
  version?: string
  loggedIn?: boolean
  /** How to log in, while it is not. */
  message?: string
}

/** What the seller must do before this agent can answer. */
export type AgentSetupMode = 'ready' | 'login' | 'install'

/** What happens while an agent answers a question. */
export type AgentNews =
  | { kind: 'text'; text: string }
  | {
      kind: 'tool'
      toolUseId: string
      /** As the agent names it. */
      tool: string
      label: string
      state: 'running' | 'done' | 'error'
    }
  | { kind: 'done' }
  | { kind: 'error'; message: string }
  /** Of a turn that has ended. */
  | { kind: 'note'; text: string }

/** The first ones may come before the answer to `agent.send`. */
export type AgentEvent = { turnId: string; agentId: AgentId } & AgentNews

/** A conversation so far. The page that showed it ends with its window. */
export interface AgentConversation {
  agentId: AgentId
  /** The turn that still runs. */
  turnId?: string
  said: ({ kind: 'question'; text: string } | AgentNews)[]
}

/** A change that the seller must approve first. */
export interface WriteRequest {
  /** The name of the tool that asks. */
  tool: string
  title: string
  /** What will be done, a line for each. */
  lines: string[]
  /** A long text that the seller may open. */
  detail?: string
  warning?: string
}

export interface AgentConfirmRequest extends WriteRequest {
  requestId: string
}
