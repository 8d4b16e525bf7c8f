/** Names the store that has a shop of a seller center already; empty where none has. */
export interface RegisteredStore {
  registeredStoreId?: string
  registeredTitle?: string
  registeredManagedBy?: string
}
