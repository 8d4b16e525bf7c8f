/** Returns the missing settings without which a store's products cannot be registered, as the screens name them. */
export const missingRegisterSettings = (store: { serviceCenterPhone?: string }): string[] =>
  store.serviceCenterPhone?.trim() ? [] : ['A/S 전화번호']
