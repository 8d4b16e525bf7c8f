import { setTimeout as wait } from 'node:timers/promises'
import { Client, StreamableHTTPClientTransport } from '@modelcontextprotocol/client'
import { recordOf } from '../../shared/base/checks'
import { jsonIn } from '../../shared/base/json'

/** How one of the programs tells what it does. */
export interface Voice {
  say(text: string): void
  toolStarted(id: string, name: string): void
  toolEnded(id: string, failed: boolean, answer: string): void
  /** Says that something went wrong, and goes on. */
  complain?(message: string): void
}

export interface Connection {
  url: string
  authorization: string
}

/** The turn has failed with this message. */
export class TurnFailed extends Error {}

/** As long as the real programs give a tool. */
const TOOL_MS = 900_000

/**
 * Does what the question says, line by line: `say <text>`, `fail <text>`, `complain <text>`, `exit <code>`, `hang`,
 * `hang on` (a request to end is ignored), `noise`, or a tool with its arguments as JSON. Anything else is answered with
 * what the tool for the overview says.
 */
export async function carryOut(question: string, { url, authorization }: Connection, voice: Voice) {
  const client = new Client({ name: 'stand-in agent', version: '1.0.0' })
  const headers = { authorization }
  await client.connect(new StreamableHTTPClientTransport(new URL(url), { requestInit: { headers } }))
  const { tools } = await client.listTools()
  let calls = 0
  const use = async (name: string, given: Record<string, unknown>) => {
    const id = `call-${++calls}`
    voice.toolStarted(id, name)
    const { isError, content } = await client.callTool({ name, arguments: given }, { timeout: TOOL_MS })
    const answer = content.map((part) => (part.type === 'text' ? part.text : '')).join('')
    voice.toolEnded(id, isError === true, answer)
    return answer
  }
  for (const line of question.split('\n').filter((one) => one.trim())) {
    const [, word = '', rest = ''] = /^(\S+)\s*(.*)$/.exec(line.trim()) ?? []
    if (word === 'say') voice.say(rest)
    else if (word === 'complain') voice.complain?.(rest)
    else if (word === 'fail') throw new TurnFailed(rest)
    else if (word === 'exit') process.exit(Number(rest))
    else if (word === 'noise') process.stderr.write(`${'x'.repeat(10_000)} the end\n`)
    else if (word === 'hang') {
      if (rest === 'on') process.on('SIGTERM', () => {})
      await wait(2 ** 31 - 1)
    } else if (tools.some(({ name }) => name === word)) {
      voice.say(summary(await use(word, recordOf(jsonIn(rest)))))
    } else {
      const { totals } = recordOf(jsonIn(await use('get_overview', {})))
      const { newOrders, claimCases } = recordOf(totals)
      voice.say(`신규 주문은 ${String(newOrders)}건, 클레임은 ${String(claimCases)}건입니다.`)
    }
  }
  await client.close()
}

/** The outcome of each product, or the beginning of the answer. */
function summary(answer: string): string {
  const { results } = recordOf(jsonIn(answer))
  if (!Array.isArray(results)) return answer.slice(0, 200)
  return results
    .map((one) => {
      const { productCode, state, reason } = recordOf(one)
      return [productCode, state, reason].filter(Boolean).join(' ')
    })
    .join('\n')
}
