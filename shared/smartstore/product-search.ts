/** The center's product list, which names itself in its requests. `center` is the center's origin. */
export const productListHeaders = (center: string) => ({
  'content-type': 'application/json;charset=utf-8',
  'x-current-state': `${center}/#/products/origin-list`,
  'x-current-statename': 'main.product.origin-list',
  'x-to-statename': 'main.product.origin-list',
})

export const PRODUCT_SEARCH = '/api/products/list/search'

/** Finds everything: the list's fields for words, all empty. */
export const noWords = {
  searchKeywordType: 'CHANNEL_PRODUCT_NO',
  searchKeyword: '',
  productName: '',
  modelName: '',
  manufacturerName: '',
  brandName: '',
}

/** Searches with everything that the list's own filters would send. */
export const searchBody = (search: object) => ({
  ...noWords,
  searchPeriodType: 'PROD_REG_DAY',
  fromDate: '',
  toDate: '',
  channelServiceTypes: ['STOREFARM', 'WINDOW'],
  searchOrderType: 'REG_DATE',
  sort: [],
  ...search,
})
