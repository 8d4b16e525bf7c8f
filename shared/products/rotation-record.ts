/** The regular exchange of a store's oldest products: the last run, and the next. */
export interface RotationState {
  lastRunAt?: number
  /** The run is due, but filling the store comes first. */
  waitingForFill?: boolean
  lastResult?: {
    at: number
    deleted: number
    registered: number
    /** Only products were deleted: automatic filling brings the new ones. */
    refillByFill?: true
    error?: string
  }
  /** Never stored. */
  nextAt?: number
}
