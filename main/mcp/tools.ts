import { McpServer } from '@modelcontextprotocol/server'
import { diagnosticsTools } from './assist/diagnostics-tools'
import { helpTools } from './assist/help-tools'
import { reportTools } from './assist/report-tools'
import { changeTools } from './change-tools'
import { SERVER_INSTRUCTIONS } from './instructions'
import { priceTools } from './price-tools'
import { readTools } from './read-tools'
import type { Tool, ToolUse } from './tool-kit'

/** Agents see the tools in this order. */
const toolFiles: Tool[][] = [readTools, priceTools, changeTools, helpTools, diagnosticsTools, reportTools]

/** Builds what answers one request of an agent. */
export function createKovelaMcpServer(use: ToolUse): McpServer {
  const server = new McpServer({ name: 'kovela', version: '0.1.0' }, { instructions: SERVER_INSTRUCTIONS })
  for (const tool of toolFiles.flat()) tool.addTo(server, use)
  return server
}
