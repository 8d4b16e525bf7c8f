import { monitorEventLoopDelay } from 'node:perf_hooks'
import { setTimeout as wait } from 'node:timers/promises'
import type { McpDataSource } from '../../main/mcp/data-source'
import { KovelaMcpHttpServer } from '../../main/mcp/server'
import { someLine } from '../../shared/orders/some-line'
import type { FigureGroup } from './figure'
import { heap, medianOf, timed } from './measure'

const TOKEN = 'token'

const stores = [{ storeId: 's', title: '달토끼상점', state: 'ok' as const }]
/** A month's orders: every tenth still needs work. */
const orders = () =>
  Array.from({ length: 5000 }, (_, index) =>
    someLine({
      orderNo: `${index}`,
      productOrderNo: `${index}`,
      productOrderStatus: index % 10 === 0 ? 'PAYED' : 'DELIVERED',
      amount: 9900,
      ordererName: '이영희',
    }),
  )

/** The longest time for which nothing else could run meanwhile, in milliseconds. */
async function longestTask(work: () => Promise<unknown>): Promise<number> {
  const delays = monitorEventLoopDelay({ resolution: 1 })
  delays.enable()
  await work()
  await wait(20)
  delays.disable()
  return delays.max / 1e6
}

export const assistantFigures: FigureGroup = {
  async assistant() {
    const before = heap()
    // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- it is filled below, before anybody asks
    const source = {} as McpDataSource
    const server = new KovelaMcpHttpServer({
      source,
      governor: { detached: (work) => work(), asUser: (work) => work() },
    })
    await server.start(0, TOKEN)
    const atRest = heap() - before

    const { url } = server.status()
    const first = await longestTask(() => fetch(url, { method: 'POST' }))
    const { connectedClient, someSource } = await import('../../main/mcp/testing')
    const snapshot = { running: false, lookbackDays: 30, manualOnly: false, stores, orders: orders() }
    Object.assign(source, someSource({ orders: () => snapshot }))
    const client = await connectedClient(url, TOKEN)
    const list = () => client.callTool({ name: 'list_orders', arguments: {} })
    await list()
    const tools = await medianOf(20, () => timed(() => client.listTools()))
    const listed = await medianOf(20, () => timed(list))
    const longest = await longestTask(async () => {
      await list()
      await client.callTool({ name: 'get_overview', arguments: {} })
    })
    await client.close()
    await server.stop()
    return [
      { name: 'mcp-memory-at-rest', value: atRest, unit: 'MB', goal: 10 },
      { name: 'mcp-first-request-longest-task', value: first, unit: 'ms' },
      { name: 'mcp-tools-listed', value: tools, unit: 'ms', goal: 20 },
      { name: 'mcp-5000-orders-listed', value: listed, unit: 'ms', goal: 50 },
      { name: 'mcp-5000-orders-longest-task', value: longest, unit: 'ms', goal: 50 },
    ]
  },
}
