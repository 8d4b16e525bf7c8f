import {
  type Automation,
  AUTOMATION_LABELS,
  type Capability,
  type CapabilityEndpoint,
  type CapabilityManifest,
  type ContractMarket,
} from './capability'
import type { Expectation } from './contract-shape'
import { type EndpointEntry, type EndpointRequest, matchEndpointIn } from './endpoints'
import { ownerclan } from './ownerclan-manifest'
import { smartstore } from './smartstore-manifest'
import { st11 } from './st11-manifest'
import { toss } from './toss-manifest'

/** In the order in which the diagnostics screen shows them. */
export const manifests: Readonly<Record<ContractMarket, CapabilityManifest>> = {
  smartstore,
  toss,
  ownerclan,
  st11,
}

export const isMarket = (area: string): area is ContractMarket => Object.hasOwn(manifests, area)

export function areaLabel(area: string): string {
  if (isMarket(area)) return manifests[area].label
  return area === 'kovela' ? '코벨라 서버' : '앱'
}

export function findCapability(market: ContractMarket, name: string): Capability | undefined {
  return manifests[market].capabilities.find((capability) => capability.name === name)
}

/** They only read, and that may always be tried. */
const NEVER_STOPPED: readonly string[] = ['order-collect', 'inquiries', 'inspection'] satisfies Automation[]

/**
 * The names of the automations that stand still while this capability is paused. None does that for the supplier: what fails
 * there is tried again by itself.
 */
export const stoppedBy = (market: ContractMarket, name: string): string[] =>
  market === 'ownerclan'
    ? []
    : Object.entries(manifests[market].automations).flatMap(([automation, needed]) =>
        isAutomation(automation) && !NEVER_STOPPED.includes(automation) && needed.includes(name)
          ? // Orders are bought nevertheless.
            [automation === 'auto-order' ? '자동 발주확인' : AUTOMATION_LABELS[automation]]
          : [],
      )

/** Returns the Korean name of an operation in the log, if it has one. */
export function operationLabel(area: string, operation: string): string | undefined {
  const capability = isMarket(area) ? findCapability(area, operation) : undefined
  return capability?.label ?? (isAutomation(operation) ? AUTOMATION_LABELS[operation] : undefined)
}

const isAutomation = (operation: string): operation is keyof typeof AUTOMATION_LABELS =>
  Object.hasOwn(AUTOMATION_LABELS, operation)

export function endpointEntries(market: ContractMarket): EndpointEntry[] {
  return manifests[market].capabilities.flatMap(({ name, mode, endpoints }) =>
    endpoints.map((endpoint) => ({ capability: name, mode, endpoint })),
  )
}

export function matchEndpoint(
  market: ContractMarket,
  request: EndpointRequest,
): { capability: Capability; endpoint: CapabilityEndpoint } | undefined {
  const match = matchEndpointIn(endpointEntries(market), request)
  const capability = match && findCapability(market, match.capability)
  return capability && { capability, endpoint: match.endpoint }
}

/** Returns the endpoint with this path or GraphQL operation, and the structure that its response must have. */
export function expectedEndpoint(market: ContractMarket, name: string, key: string) {
  const endpoint = findCapability(market, name)?.endpoints.find(
    ({ path, graphqlOperation }) => path === key || graphqlOperation === key,
  )
  if (endpoint?.expect === undefined) throw new Error(`계약 기대값 없음: ${market}.${name} ${key}`)
  return { ...endpoint, expect: endpoint.expect }
}

export const expectOf = (market: ContractMarket, name: string, key: string): Expectation =>
  expectedEndpoint(market, name, key).expect
