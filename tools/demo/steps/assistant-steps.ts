/*
 * Checks two ways for an AI to use the application: an outside program that connects over MCP, and
 * the assistant in the page. The MCP steps switch the server on, read an overview and make sure
 * that it is refused after a sign-out. The assistant steps type a question into the page and wait
 * for text to appear. For price changes they also answer the dialog and compare the store's price
 * before and after.
 */
import { createServer } from 'node:net'
import { Client } from '@modelcontextprotocol/client'
import { StdioClientTransport } from '@modelcontextprotocol/client/stdio'
import type { McpConnectionInfo, McpStatus } from '../../../shared/mcp/connection'
import { seller, stores } from '../../../stand-ins/seed'
import { statusOf } from '../../../stand-ins/smartstore/products/product'
import type { Application } from '../../application'
import { until } from '../../until'
import { ask } from '../ask'
import { clickOn, press, sees } from '../page-actions'
import type { Demo, Step } from './step'

/** Its account was logged in by an earlier step. */
const [living] = stores

/** A port that nobody uses now. */
const freePort = () =>
  new Promise<number>((resolve) => {
    // Port 0 lets the system pick a free port on the local interface.
    const server = createServer().listen(0, '127.0.0.1', () => {
      const address = server.address()
      // The number is handed out only after the server has closed, since the application is to
      // listen there itself.
      server.close(() => resolve(typeof address === 'object' && address ? address.port : 0))
    })
  })

/** Connects an AI program as its owner would: with what the application gives to copy. */
async function connect(application: Application) {
  // The bridge describes a process that the transport starts and talks to over its input and
  // output. The caller has to close the client.
  const { bridge } = await ask<McpConnectionInfo>(application, 'mcp.connection()')
  const client = new Client({ name: 'demo', version: '1.0.0' })
  await client.connect(new StdioClientTransport(bridge))
  return client
}

async function overview(client: Client) {
  // A refusal is returned as a flag and not thrown, because one step wants the overview and
  // another wants it refused. Only the first part is read, and one that is not text gives an empty
  // string.
  const { isError, content } = await client.callTool({ name: 'get_overview', arguments: {} })
  const [part] = content
  return { isError: isError === true, text: part?.type === 'text' ? part.text : '' }
}

/** Asks the assistant as a person does. The stand-in agents do what a question says. */
async function askAssistant({ application }: Demo, question: string) {
  await sees(application, seller.name)
  // The button is pressed only while the panel is hidden, as an earlier question may have left it
  // open.
  if (await application.page('document.querySelector(".assistant").hidden'))
    await press(application, 'AI 도우미')
  // Each attempt writes the question again and then reports whether the field is enabled, so the
  // text is in place once the wait ends.
  await until(
    () =>
      application.page(`(() => {
        const field = document.querySelector('.assistant textarea')
        field.value = ${JSON.stringify(question)}
        return !field.disabled
      })()`),
    'the assistant is ready',
  )
  await press(application, '보내기')
}

/** Has the assistant change a price, answers its question with this button, and returns the prices before and after. */
async function changePrice(demo: Demo, answer: string, outcome: string) {
  const { application, standIns } = demo
  // The product must be on sale, without trouble and without options, and its code must be QV_
  // followed by the id of a product in the backend's pool.
  const product = standIns.smartstore.products
    .of(living.naverAccountId)
    .find(
      (one) =>
        statusOf(one) === 'SALE' &&
        one.trouble === undefined &&
        !one.form.product.detailAttribute.optionInfo.optionUsable &&
        standIns.backend.pool.products.some(({ productId }) => `QV_${productId}` === one.code),
    )
  if (product === undefined) throw new Error('The store has no product of the pool')
  const priceOf = () => product.form.product.salePrice
  const before = priceOf()
  // Rounds up to a full 10 and adds 1000, so the new price is always higher: 12,345 becomes 12,350
  // and then 13,350.
  const price = Math.ceil(before / 10) * 10 + 1000
  const change = { store: living.storeId, items: [{ productCode: product.code, price }] }
  // The question is the name of a tool followed by its arguments as JSON.
  await askAssistant(demo, `update_prices ${JSON.stringify(change)}`)
  // The new price has to be on the page before anything is answered. It is looked for with Korean
  // grouping, such as 13,350원.
  await sees(application, `${price.toLocaleString('ko-KR')}원`)
  await demo.picture(`assistant-${outcome}`)
  // It takes no answer in its first moment.
  await until(async () => {
    // The click is repeated until no dialog is open, so one that came too early does no harm.
    await application.page(clickOn(answer))
    return application.page('document.querySelector("dialog[open]") === null')
  }, 'the question is answered')
  // The page shows the code without its QV_, which slice(3) cuts off. The outcome is the word
  // awaited here and also part of the picture's name.
  await sees(application, `${product.code.slice(3)} ${outcome}`)
  return [before, priceOf()] as const
}

export const assistantSteps: readonly Step[] = [
  {
    name: 'mcp-connected',
    async run({ application }) {
      await ask(application, `app.setSettings({ mcpEnabled: true, mcpPort: ${await freePort()} })`)
      const status = await ask<McpStatus>(application, 'mcp.status()')
      if (!status.running) throw new Error(`The server does not run: ${status.error}`)
      const client = await connect(application)
      const { tools } = await client.listTools()
      const { isError, text } = await overview(client)
      await client.close()
      // The quotes belong to the search: the text must contain totals as a JSON key.
      if (isError || !text.includes('"totals"')) throw new Error(`No overview: ${text}`)
      return tools.length
    },
  },
  {
    name: 'mcp-refused-after-sign-out',
    async run(demo) {
      // The client connects before the sign-out, so the step covers a connection that is already
      // open.
      const client = await connect(demo.application)
      await ask(demo.application, 'auth.signOut()')
      const { isError, text } = await overview(client)
      await client.close()
      // Here an error is the right answer, and a readable overview makes the step fail.
      if (!isError) throw new Error(`Somebody still reads what belongs to the seller: ${text.slice(0, 200)}`)
      // The seller is signed in again because the next steps need the account.
      await ask(
        demo.application,
        `auth.signIn(${JSON.stringify(seller.email)}, ${JSON.stringify(seller.password)}, true)`,
      )
      await demo.restart()
      return text
    },
  },
  {
    name: 'assistant-answered',
    async run(demo) {
      await askAssistant(demo, '신규 주문이 몇 건이야?')
      // The question says 주문이 and the answer 주문은, so the question itself on the page cannot end
      // this wait.
      await sees(demo.application, '신규 주문은 ')
      await demo.picture('assistant')
      return 'with the overview'
    },
  },
  {
    name: 'assistant-price-approved',
    async run(demo) {
      const [before, after] = await changePrice(demo, '실행', 'applied')
      if (after <= before) throw new Error(`The price is still ${after}`)
      return `${before} to ${after}`
    },
  },
  {
    name: 'assistant-price-declined',
    async run(demo) {
      const [before, after] = await changePrice(demo, '취소', 'rejected')
      // The price must be exactly the one before this question, which may already be raised by the
      // step above.
      if (after !== before) throw new Error(`The price went from ${before} to ${after}`)
      return after
    },
  },
]
