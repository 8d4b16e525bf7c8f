/** How the server for AI programs of this computer stands. */
export interface McpStatus {
  /** The seller wants it to run. */
  enabled: boolean
  running: boolean
  port: number
  url: string
  /** Why it could not start. */
  error?: string
  /** False when the token is lost with this run, and every program must be set up again then. */
  tokenPersistent: boolean
}

/** All that an AI program of this computer needs to reach the server. */
export interface McpConnectionInfo {
  url: string
  token: string
  /** Starts the program that serves clients which only speak over standard input and output. */
  bridge: { command: string; args: string[]; env: Record<string, string> }
}

export const DEFAULT_MCP_PORT = 47_321

/**
 * How long an AI program must wait for a tool. The seller may take five minutes to approve a change, and then ten products
 * are changed while the center has other work. Without the answer the program would say that it has failed.
 */
export const TOOL_LIMIT_SECONDS = 900
