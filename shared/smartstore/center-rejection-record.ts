/** What a refused save of a product form tells, without a value of the product. */
export interface CenterRejection {
  market: 'smartstore'
  /** The work whose save was refused. */
  task: string
  status: number
  fields: string[]
  codes: string[]
  messages: string[]
  request: { method: string; path: string; fields: string[] }
  product: {
    categoryId?: string
    statusType?: string
    optionUsable?: boolean
    optionCount?: number
    shape: string
  }
}
