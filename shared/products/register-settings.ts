/** The settings without which no product of a store can be registered, by the names the seller knows. */
export const missingRegisterSettings = (store: { serviceCenterPhone?: string }): string[] =>
  store.serviceCenterPhone?.trim() ? [] : ['A/S 전화번호']
