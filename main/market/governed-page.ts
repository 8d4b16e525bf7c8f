import text from '../../in-page/request-queue?text'
import type { WebPage } from '../../platform/shell'
import type { MarketArea } from '../../shared/market/marketplace'
import { pageScript } from '../base/page-script'
import { governor } from './market-governor'

const pagePacingScript = pageScript<typeof import('../../in-page/request-queue')>(text)

/** For short looks into a page: one that hangs must not keep the lane. */
const LOOK = { timeoutMs: 5000 }

/**
 * Loads a marketplace's page as one request, and lets the page itself send its own ones at the marketplace's pace.
 * Rejects with a `MarketCooldownError` when the page turned out to be a block. `load` brings its own deadline:
 *
 *     await governedLoad('toss', page, () => page.load(url, { timeoutMs: 30_000 }))
 *     const orders = await governedScript('toss', page, () => page.run(orderScript.call('readOrders', from)))
 */
export async function governedLoad(market: MarketArea, page: WebPage, load: () => Promise<unknown>) {
  await governor.pace(market)
  let status: number | undefined
  const stopListening = page.onNavigation((navigation) => {
    if (navigation.mainFrame) status = navigation.status ?? status
  })
  try {
    await load()
  } finally {
    stopListening()
    // Says more than the failure of a load that a block has ended.
    if (status === 403 || status === 429) await refuseBlock(market, page, status)
  }
  await queueRequests(market, page)
}

/** Lets the page send its own requests at the marketplace's pace, until it loads another document. */
export async function queueRequests(market: MarketArea, page: WebPage) {
  await page.run(pagePacingScript.call('queueRequests', governor.inPageGapMs(market)), LOOK).catch(() => {})
}

async function refuseBlock(market: MarketArea, page: WebPage, status: number) {
  if (page.isDestroyed()) return
  const text = await page.run(pagePacingScript.call('pageText'), LOOK).catch(() => '')
  if (governor.observe(market, status, text)) governor.assertOpen(market)
}

/**
 * Runs a script of ours in a marketplace's page as one request. A block that it met stops the next request; what the
 * script has answered stands.
 */
export async function governedScript<Answer>(
  market: MarketArea,
  page: WebPage,
  run: () => Promise<Answer>,
): Promise<Answer> {
  await governor.pace(market)
  try {
    return await run()
  } finally {
    governor.markSent(market)
    const block = await page.run(pagePacingScript.call('takeBlock'), LOOK).catch(() => undefined)
    if (block) governor.observe(market, block.status, block.text)
  }
}
