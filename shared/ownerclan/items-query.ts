/** Asks the supplier for items with everything that registering them as products needs. */
export const buildOwnerclanItemsQuery = (keys: readonly string[]): string => `query itemsByKeysQuery {
  itemsByKeys(keys: [${keys.map((key) => JSON.stringify(key)).join(', ')}]) {
    createdAt updatedAt key name model production origin id price pricePolicy fixedPrice searchKeywords
    category { key name }
    content shippingFee shippingType images(size: large) status
    options { optionAttributes { name value } price quantity key }
    taxFree adultOnly returnable noReturnReason guaranteedShippingPeriod openmarketSellable boxQuantity
    attributes closingTime metadata
  }
}`
