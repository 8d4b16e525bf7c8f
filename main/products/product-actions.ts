import { isIntegerBetween, isRecord } from '../../shared/base/checks'
import type { IpcResult } from '../../shared/bridge-contract/define'
import { MAX_DELETE_COUNT, validDeleteRequest } from '../../shared/products/keeping/deletion-choices'
import type { DeleteRequest, DeletionPlan } from '../../shared/products/keeping/deletion-record'
import type { RegisterPreview, RegistrationRequest } from '../../shared/products/registration-record'
import type { Store } from '../../shared/stores/store-record'
import { isAppManaged } from '../../shared/stores/stores'
import { codeOf } from '../base/errors'
import { undoneFailure } from '../market/center/shown-failure'

const MOST_PRODUCTS = MAX_DELETE_COUNT

/*
 * What the page asks for on a store's products. Each request is checked before anybody else hears of it: products are
 * deleted for good, and a store that the web edition runs would get everything twice.
 */

/** All stores of the seller, as the backend lists them now. */
type ListStores = () => Promise<readonly Store[]>

interface SharedDeps {
  listStores: ListStores
  /** See `ProductOperations`. */
  pauseChanges: (storeId: string) => Promise<() => void>
}

interface DeletionActionsDeps extends SharedDeps {
  deletion: {
    preview: (storeId: string, request: DeleteRequest) => Promise<DeletionPlan>
    /** These return when the work has begun, and throw when it may not. */
    start: (storeId: string, request: DeleteRequest) => void | Promise<void>
    startReviewed: (storeId: string, productNos: string[]) => void | Promise<void>
  }
}

interface RegistrationActionsDeps extends SharedDeps {
  /** Also true between two batches, when other work may run. */
  isDeleting: (storeId: string) => boolean
  registration: {
    preview: (storeId: string, request: { count: number }) => Promise<RegisterPreview>
    start: (storeId: string, request: RegistrationRequest) => void | Promise<void>
    startReviewed: (storeId: string, codes: string[]) => void | Promise<void>
  }
}

const kinds = {
  deletion: { code: 'PRODUCT_DELETE', name: '삭제' },
  registration: { code: 'PRODUCT_REGISTER', name: '등록' },
} as const

type Check<Request> = (request: unknown) => request is Request

const isCounted = (request: unknown): request is { count: number } =>
  isRecord(request) && isIntegerBetween(request.count, 1, MOST_PRODUCTS)
const listOfTexts =
  (pattern: RegExp): Check<string[]> =>
  (request): request is string[] =>
    Array.isArray(request) &&
    isIntegerBetween(request.length, 1, MOST_PRODUCTS) &&
    request.every((one) => typeof one === 'string' && pattern.test(one))
const isProductNos = listOfTexts(/^\d{1,15}$/)
const isCodes = listOfTexts(/^W[0-9A-Z]{6}$/)

const refusal = (code: string, message: string) => ({ ok: false, error: { code, message } }) as const

type Refuse = (storeId: string) => { code: string; message: string } | undefined

/** Makes actions that check their request, then the store, and then begin. */
const checkedActions =
  (kind: keyof typeof kinds, { listStores, pauseChanges }: SharedDeps, refuse: Refuse = () => undefined) =>
  <Request, Result>(
    isValid: Check<Request>,
    work: (storeId: string, request: Request) => Result | Promise<Result>,
    /** It may look for minutes, and what sells out meanwhile must go off sale. */
    onlyLooks = false,
  ) =>
  async (storeId: string, request: unknown): Promise<IpcResult<Result>> => {
    const { code, name } = kinds[kind]
    const refused = refuse(storeId)
    if (refused) return refusal(refused.code, refused.message)
    if (!isValid(request)) {
      return refusal('INVALID_REQUEST', `${name} 요청이 올바르지 않습니다(1~${MOST_PRODUCTS}개).`)
    }
    const foreign = await notOurs(storeId, listStores)
    if (foreign !== undefined) return refusal('STORE_MANAGED_BY_WEB', foreign)
    const goOn = onlyLooks ? undefined : await pauseChanges(storeId)
    try {
      return { ok: true, data: await work(storeId, request) }
    } catch (error) {
      const changed = codeOf(error) === 'CONTRACT_CHANGED'
      return refusal(changed ? 'CONTRACT_CHANGED' : code, undoneFailure(error, '상품', `상품 ${name} 실패`))
    } finally {
      goOn?.()
    }
  }

async function notOurs(storeId: string, listStores: ListStores): Promise<string | undefined> {
  try {
    const store = (await listStores()).find((known) => known.storeId === storeId)
    if (isAppManaged(store)) return undefined
    return '앱에 추가되지 않은 스토어입니다. 앱에서 상품 작업을 하려면 먼저 스토어를 추가하세요.'
  } catch {
    return '스토어 정보를 확인하지 못했습니다. 잠시 후 다시 시도하세요.'
  }
}

export function deletionActions({ deletion, ...deps }: DeletionActionsDeps) {
  const action = checkedActions('deletion', deps)
  return {
    previewProductDeletion: action(validDeleteRequest, deletion.preview, true),
    deleteProducts: action(validDeleteRequest, deletion.start),
    deleteReviewedProducts: action(isProductNos, deletion.startReviewed),
  }
}

export function registrationActions({ isDeleting, registration, ...deps }: RegistrationActionsDeps) {
  const action = checkedActions('registration', deps, (storeId) =>
    isDeleting(storeId)
      ? {
          code: 'PRODUCT_DELETE_RUNNING',
          message: '상품 삭제가 진행 중이라 등록할 수 없습니다. 삭제가 끝난 뒤 다시 시도하세요.',
        }
      : undefined,
  )
  return {
    addRandomProducts: action(isCounted, registration.start),
    previewRandomProducts: action(isCounted, registration.preview, true),
    registerReviewedProducts: action(isCodes, registration.startReviewed),
    registerByOwnerclanCodes: action(isCodes, (storeId, ids) => registration.start(storeId, { ids })),
  }
}
