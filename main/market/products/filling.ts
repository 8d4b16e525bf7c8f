export interface StoreRoom {
  /** How many products the store has. */
  current: number
  /** How many more it may have. */
  room: number
}

/** What keeping the stores of one marketplace full asks of it. */
export interface MarketFilling {
  /** Whether the seller has set up what every registration needs. Without it no product may be exchanged either. */
  canRegister: (storeId: string) => Promise<boolean>
  capacity: (storeId: string) => Promise<StoreRoom>
  /** Completes what was registered lately. */
  complete: (storeId: string) => Promise<unknown>
}
