export interface ProductCounts {
  onSale: number
  outOfStock: number
  modifyRequest?: number
}

/** A marketplace leaves out what it doesn't count. */
export interface ProductStatusCounts {
  total: number
  sale: number
  outOfStock: number
  wait?: number
  unadmission?: number
  rejection?: number
  suspension?: number
  close?: number
  prohibition?: number
}
