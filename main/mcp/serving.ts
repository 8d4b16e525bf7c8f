import { localhostHostValidation, localhostOriginValidation, toNodeHandler } from '@modelcontextprotocol/node'
import { createMcpHandler } from '@modelcontextprotocol/server'
import type { ToolUse } from './tool-kit'
import { createKovelaMcpServer } from './tools'

/*
 * All that needs the library of the protocol. It takes 15 MB of memory, so it is loaded when the first program asks.
 */

interface ServingOptions extends Omit<ToolUse, 'isEnded'> {
  /** Called for each request. Returns what tells whether its connection has ended for good. */
  begin: () => () => boolean
  /** A request that was answered with an error of ours. */
  requestFailed: (error: Error) => void
  /** Anything else that the library reports. */
  onError: (error: Error) => void
}

export function serving({ begin, requestFailed, onError, ...use }: ServingOptions) {
  const handler = createMcpHandler(() => createKovelaMcpServer({ ...use, isEnded: begin() }), {
    // The answer begins at once. Many programs give up after five minutes without any, while the seller still reads what
    // is to be approved.
    responseMode: 'sse',
    onerror: onError,
  })
  return {
    /** Pages of other web sites can reach this computer too. Each of the two refuses them by itself. */
    isLocal: [localhostHostValidation(), localhostOriginValidation()] as const,
    answer: toNodeHandler(handler, { onerror: requestFailed }),
  }
}

export type Serving = ReturnType<typeof serving>
