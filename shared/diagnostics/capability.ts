import type { Expectation } from './contract-shape'

/** The sides whose answers we check, by their names in the log. */
export type ContractMarket = 'smartstore' | 'toss' | 'ownerclan' | 'st11'

export const AUTOMATION_LABELS = {
  'order-collect': '주문 수집',
  'auto-order': '자동 발주',
  'auto-invoice': '자동 송장 등록',
  'auto-cancel': '자동 취소',
  'product-register': '상품 등록',
  'product-delete': '상품 삭제',
  'product-rotate': '상품 정기 교체',
  'product-stock': '품절 처리',
  inspection: '토스 검수 추적',
  inquiries: '문의 가져오기',
} as const

export type Automation = keyof typeof AUTOMATION_LABELS

/** What the application relies on of one outside service. Plain data: it is also written into page scripts. */
export interface CapabilityManifest {
  market: ContractMarket
  /** As people know the service. */
  label: string
  capabilities: readonly Capability[]
  /** The capabilities that each automation needs. */
  automations: Readonly<Partial<Record<Automation, readonly string[]>>>
}

/** One thing we do there. It has its own health, and is paused on its own. */
export interface Capability {
  /** Also the operation of its log entries. */
  name: string
  label: string
  /** A change fails the call and pauses the capability, or is only recorded. */
  mode: 'enforce' | 'observe'
  endpoints: readonly CapabilityEndpoint[]
  markers?: readonly CapabilityMarker[]
  /** Where to look when it fails: our source files, named in reports. */
  code: readonly string[]
}

export interface CapabilityEndpoint {
  /** Any, unless given. */
  method?: string
  /** A short name that the callers give to the host; any, unless given. */
  host?: string
  /** A segment in braces stands for any one that is not empty. */
  path: string
  /** What the query must hold, among others. */
  query?: Readonly<Record<string, string>>
  /** A pattern for the name of the GraphQL operation. */
  graphqlOperation?: string
  expect?: Expectation
  /** The caller checks the answer itself (`expectOf`). */
  mainChecked?: boolean
  /** 404 is an answer: the thing is gone. */
  notFoundOk?: boolean
  emptyBodyOk?: boolean
}

/** A text that stands in the service's own pages as long as they work as we know them. */
export interface CapabilityMarker {
  name: string
  marker: string
  /** One of them must hold it. */
  sources: readonly string[]
}
