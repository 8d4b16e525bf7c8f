import { CodedError } from '../base/errors'

export type ProductOperationKind = 'register' | 'delete' | 'stock'

const names = {
  register: { name: '등록', subject: '등록이' },
  delete: { name: '삭제', subject: '삭제가' },
  stock: { name: '품절 처리', subject: '품절 처리가' },
} as const satisfies Record<ProductOperationKind, object>

export const productOperationName = (kind: ProductOperationKind): string => names[kind].name
export const productOperationSubject = (kind: ProductOperationKind): string => names[kind].subject

/**
 * The running operation of each store, of all marketplaces. The object identifies it, so that an older one can't end a
 * newer one.
 */
const running = new Map<string, { kind: ProductOperationKind }>()
/** Stores whose registration pauses between two products, so that other operations may run. */
const registerGaps = new Set<string>()

/**
 * Begins an operation on the store's products. Only one may run at a time: while another runs, this throws an error
 * with the reason for the seller instead of waiting. Returns the function that ends the operation.
 */
export function beginCenterProductOperation(storeId: string, kind: ProductOperationKind): () => void {
  const other = running.get(storeId)
  if (other !== undefined) throw refused(other.kind, kind)
  const own = { kind }
  running.set(storeId, own)
  return () => {
    // A second call must not end a later operation.
    if (running.get(storeId) === own) running.delete(storeId)
  }
}

export const centerProductOperation = (storeId: string): ProductOperationKind | undefined =>
  running.get(storeId)?.kind

export function markCenterRegisterGap(storeId: string, open: boolean) {
  if (open) registerGaps.add(storeId)
  else registerGaps.delete(storeId)
}

/** Also true while a registration pauses between two products. */
export const isCenterRegistering = (storeId: string): boolean =>
  centerProductOperation(storeId) === 'register' || registerGaps.has(storeId)

/** For what a person starts: it waits for the whole registration, its pauses included. Throws the reason. */
export function refuseWhileRegistering(storeId: string, wanted: ProductOperationKind) {
  if (isCenterRegistering(storeId)) throw refused('register', wanted)
}

function refused(present: ProductOperationKind, wanted: ProductOperationKind) {
  const subject = productOperationSubject(present)
  const message =
    present === wanted
      ? `이 스토어의 상품 ${subject} 이미 진행 중입니다.`
      : `상품 ${subject} 진행 중이라 ${productOperationName(wanted)}할 수 없습니다. 끝난 뒤 다시 시도하세요.`
  return new CodedError('PRODUCTS_BUSY', message, { cls: 'business' })
}
