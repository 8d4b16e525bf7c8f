import text from '../../in-page/contract-hook?text'
import type { WebPage } from '../../platform/shell'
import { endpointEntries, expectedEndpoint, findCapability } from '../../shared/diagnostics/capabilities'
import type { ContractMarket } from '../../shared/diagnostics/capability'
import { assertContract, ContractChangedError, NO_DATA } from '../../shared/diagnostics/contract-shape'
import { pageScript } from '../base/page-script'
import { diag } from './diag'

const hook = pageScript<typeof import('../../in-page/contract-hook')>(text)

/** A page that hangs must not block the lane. */
const LOOK = { timeoutMs: 5000 }

/**
 * Starts checking the responses that a SmartStore center page receives. Call it before each piece of work in the
 * page.
 */
export async function prepareCenter(page: WebPage) {
  await page.run(hook.call('watchAnswers', endpointEntries('smartstore')), LOOK)
}

/**
 * Logs the changes found in the page since `prepareCenter`. Throws a `ContractChangedError` when the work relied on a
 * response that has changed. That error replaces any result of the work.
 */
export async function finishCenter(page: WebPage, storeId?: string) {
  const { events, healthy } = await page.run(hook.call('takeFindings'), LOOK)
  for (const name of healthy) {
    if (!events.some(({ capability }) => capability === name)) diag.touch('smartstore', name)
  }
  for (const { capability, shape, expected, method, path, status } of events) {
    diag.log({
      level: 'error',
      area: 'smartstore',
      operation: capability,
      code: 'CONTRACT_CHANGED',
      message: `센터 응답 구조 변경: ${expected}`,
      expected,
      storeId,
      shape,
      http: { method, path, status },
    })
  }
  const enforced = events.find(({ enforce }) => enforce)
  if (enforced !== undefined) throw new ContractChangedError({ ...enforced, operation: enforced.capability })
}

/**
 * Checks a response that the caller has parsed itself. `endpoint` is its path or GraphQL operation in the manifest. A
 * change is logged, and thrown unless the capability only observes.
 */
export function checkContract(
  value: unknown,
  market: ContractMarket,
  capability: string,
  endpoint: string,
  status?: number,
) {
  const { expect, method } = expectedEndpoint(market, capability, endpoint)
  try {
    assertContract(value, capability, expect, status)
  } catch (error) {
    if (!(error instanceof ContractChangedError)) throw error
    record(market, error, method)
    return
  }
  diag.touch(market, capability)
}

/**
 * Records a change without checking the content: a known path is gone, or a page was returned instead of data
 * (`noData`).
 */
export function failContract(
  market: ContractMarket,
  capability: string,
  expected: string,
  { status, method, noData = false }: { status?: number; method?: string; noData?: boolean } = {},
) {
  const shape = noData ? NO_DATA : ''
  record(market, new ContractChangedError({ operation: capability, shape, expected, status }), method)
}

function record(market: ContractMarket, change: ContractChangedError, method?: string) {
  const { operation, shape, expected, status } = change
  const source = market === 'ownerclan' ? '오너클랜' : undefined
  diag.log({
    level: 'error',
    area: market,
    operation,
    code: 'CONTRACT_CHANGED',
    message: `응답 구조 변경: ${expected}`,
    expected,
    shape,
    http: { method, status },
  })
  if (findCapability(market, operation)?.mode === 'observe') return
  throw new ContractChangedError({ operation, shape, expected, status, source })
}
