/** The statuses of a product in the seller centers, as SmartStore names them. */
export const PRODUCT_STATUS_LABELS = {
  WAIT: '판매대기',
  SALE: '판매중',
  OUTOFSTOCK: '품절',
  UNADMISSION: '승인대기',
  REJECTION: '승인거부',
  SUSPENSION: '판매중지',
  CLOSE: '판매종료',
  PROHIBITION: '판매금지',
  DELETE: '삭제',
} as const

/** The status of a product that still exists. */
export type ProductStatus = Exclude<keyof typeof PRODUCT_STATUS_LABELS, 'DELETE'>

export const PRODUCT_STATUSES: readonly ProductStatus[] = [
  'WAIT',
  'SALE',
  'OUTOFSTOCK',
  'UNADMISSION',
  'REJECTION',
  'SUSPENSION',
  'CLOSE',
  'PROHIBITION',
]

/** Whether the center takes changes of such a product. */
export const isEditable = (status: string): boolean => status !== 'PROHIBITION' && status !== 'CLOSE'
