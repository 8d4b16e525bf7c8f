/** The store that already uses a shop of a seller center. The fields are missing if none does. */
export interface RegisteredStore {
  registeredStoreId?: string
  registeredTitle?: string
  registeredManagedBy?: string
}
