import { Client, StreamableHTTPClientTransport } from '@modelcontextprotocol/client'
import { InMemoryTransport } from '@modelcontextprotocol/server'
import { migrateAppSettings } from '../../shared/account/app-settings'
import { fakeClock } from '../base/fake-clock'
import type { McpDataSource } from './data-source'
import type { ToolUse } from './tool-kit'
import { createKovelaMcpServer } from './tools'

/** For tests: a source that knows nothing but what it is given, and refuses all else. */
export function someSource(known: Partial<McpDataSource> = {}): McpDataSource {
  const unknown = () => {
    throw new Error('The test gives no such data')
  }
  const clock = known.clock ?? fakeClock(Date.parse('2026-01-05T12:00:00+09:00'))
  return {
    clock,
    now: () => clock.now(),
    signedIn: () => true,
    orders: () => ({ running: false, lookbackDays: 30, stores: [], orders: [], manualOnly: false }),
    inquiries: () => ({ running: false, stores: [], inquiries: [], manualOnly: false }),
    notifications: () => undefined,
    settings: () => migrateAppSettings(),
    storeMeta: () => ({ serverAutoOrder: false }),
    productRegistration: () => undefined,
    productDeletion: () => undefined,
    productRotation: () => ({}),
    app: () => ({ version: '1.0.0', update: { currentVersion: '1.0.0', status: 'idle', message: '' } }),
    refreshOrders: unknown,
    refreshInquiries: unknown,
    salesStores: unknown,
    storeSales: unknown,
    productStores: unknown,
    productName: () => undefined,
    ocProducts: unknown,
    setPrices: unknown,
    soldOut: unknown,
    tossWinnerCandidates: unknown,
    diagnostics: unknown,
    environment: unknown,
    storeSetup: unknown,
    prepareErrorReport: unknown,
    errorReports: unknown,
    errorReport: unknown,
    sentReports: new Map(),
    ...known,
  }
}

/** For tests: a program that speaks with a server of ours. */
export async function connectedClient(url: string, token: string): Promise<Client> {
  const client = new Client({ name: 'test', version: '1' })
  const headers = { authorization: `Bearer ${token}` }
  await client.connect(new StreamableHTTPClientTransport(new URL(url), { requestInit: { headers } }))
  return client
}

/** For tests: calls a tool as an agent does. Resolves to the value, or to the refusal. */
export async function callTool(
  use: ToolUse,
  name: string,
  given: Record<string, unknown> = {},
): Promise<{ value?: unknown; refusal?: string }> {
  const [ours, theirs] = InMemoryTransport.createLinkedPair()
  const server = createKovelaMcpServer(use)
  const client = new Client({ name: 'test', version: '1' })
  await Promise.all([server.connect(ours), client.connect(theirs)])
  try {
    const { isError, content } = await client.callTool({ name, arguments: given })
    const text = content.map((part) => (part.type === 'text' ? part.text : '')).join('')
    return isError ? { refusal: text } : { value: JSON.parse(text) }
  } finally {
    await client.close()
  }
}
