/** Why the center refused to save a product form. It contains no values of the product. */
export interface CenterRejection {
  market: 'smartstore'
  /** The task that wanted to save the product. */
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
