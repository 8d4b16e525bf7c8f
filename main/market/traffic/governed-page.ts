import text from '../../../in-page/request-queue?text'
import type { WebPage } from '../../../platform/shell'
import type { MarketArea } from '../../../shared/market/marketplace'
import { pageScript } from '../../base/page-script'
import type { MarketGovernor } from './market-governor'

const pagePacingScript = pageScript<typeof import('../../../in-page/request-queue')>(text)

/** For short scripts. A page that hangs must not block the lane. */
const LOOK = { timeoutMs: 5000 }

/**
 * Loads a marketplace's page as one request, and lets the page itself send its own ones at the marketplace's pace.
 * Rejects with a `MarketCooldownError` when the page turned out to be a block. `load` brings its own deadline:
 *
 *     await governedLoad(governor, 'toss', page, () => page.load(url, { timeoutMs: 30_000 }))
 *     const orders = await governedScript(governor, 'toss', page, () => page.run(script.call('readOrders', from)))
 */
export async function governedLoad(
  governor: MarketGovernor,
  market: MarketArea,
  page: WebPage,
  load: () => Promise<unknown>,
) {
  await governor.pace(market)
  let status: number | undefined
  const stopListening = page.onNavigation((navigation) => {
    if (navigation.mainFrame) status = navigation.status ?? status
  })
  try {
    await load()
  } finally {
    stopListening()
    // Check for a block first, because the load's own error often doesn't mention it.
    if (status === 403 || status === 429) await refuseBlock(governor, market, page, status)
  }
  await queueRequests(governor, market, page)
}

/** Lets the page send its own requests at the marketplace's pace, until it loads another document. */
export async function queueRequests(governor: MarketGovernor, market: MarketArea, page: WebPage) {
  await page.run(pagePacingScript.call('queueRequests', governor.inPageGapMs(market)), LOOK).catch(() => {})
}

async function refuseBlock(governor: MarketGovernor, market: MarketArea, page: WebPage, status: number) {
  if (page.isDestroyed()) return
  const text = await page.run(pagePacingScript.call('pageText'), LOOK).catch(() => '')
  if (governor.observe(market, status, text)) governor.assertOpen(market)
}

/** How many scripts have started in each page and not ended. */
const unfinished = new WeakMap<WebPage, number>()
const count = (page: WebPage, change: number) => unfinished.set(page, (unfinished.get(page) ?? 0) + change)

/** Whether a script may still be sending requests from the page, although its time limit has passed. */
export const isStillWorking = (page: WebPage): boolean => (unfinished.get(page) ?? 0) > 0

/** Runs a script that sends no request. */
export async function localScript<Answer>(page: WebPage, run: () => Promise<Answer>): Promise<Answer> {
  count(page, 1)
  const answer = await run()
  count(page, -1)
  return answer
}

/**
 * Runs a script of ours in a marketplace's page as one request. A block that the script met stops the next request, and
 * changes nothing about this script's result. `leaving` is called right before the script begins: what fails without it
 * has sent nothing.
 */
export async function governedScript<Answer>(
  governor: MarketGovernor,
  market: MarketArea,
  page: WebPage,
  run: () => Promise<Answer>,
  leaving = () => {},
): Promise<Answer> {
  await governor.pace(market)
  // No script begins in a page that has gone.
  if (!page.isDestroyed()) leaving()
  try {
    return await localScript(page, run)
  } finally {
    governor.markSent(market)
    const block = await page.run(pagePacingScript.call('takeBlock'), LOOK).catch(() => undefined)
    if (block) governor.observe(market, block.status, block.text)
  }
}
