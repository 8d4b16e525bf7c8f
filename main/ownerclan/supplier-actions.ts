/*
 * Wraps the supplier's ordering, marking and login functions so that the page gets a result object
 * instead of an exception. The order and mark actions go through `ownerclanResult`, which
 * translates what was thrown. The login test first merges the typed input with the saved account,
 * then uses the same wrapper, and reports back when the saved account itself has worked.
 */
import { isRecord } from '../../shared/base/checks'
import type { IpcResult } from '../../shared/bridge-contract'
import { OwnerclanOrderError, classifyOrderError } from '../../shared/ownerclan/order-error'
import type { OwnerclanPlaceOptions } from '../../shared/ownerclan/order-results'
import type { Store } from '../../shared/stores/store-record'
import type { SupplierMarks, SupplierOrdering } from './services'

interface SupplierActionsDeps {
  /** These two throw when their records cannot be read. */
  ordering: () => SupplierOrdering
  links: () => SupplierMarks
  verifyLogin: (userName: string, password: string) => Promise<unknown>
  getStore: (storeId: string) => Promise<Store>
  /** The saved account of the store was accepted. */
  verified: (storeId: string, userName: string) => void
}

/** What the page asks of the supplier. */
export const supplierActions = ({ ordering, links, ...login }: SupplierActionsDeps) => ({
  previewOwnerclanOrder: (storeId: string, orderNo: string, productOrderNos: string[]) =>
    ownerclanResult(() => ordering().preview({ storeId, orderNo, productOrderNos })),
  placeOwnerclanOrder: (
    storeId: string,
    orderNo: string,
    productOrderNos: string[],
    options?: OwnerclanPlaceOptions,
  ) => ownerclanResult(() => ordering().place({ storeId, orderNo, productOrderNos }, options)),
  markSupplierOrdered: (storeId: string, productOrderNos: string[], memo?: string) =>
    ownerclanResult(() => links().mark(storeId, productOrderNos, memo)),
  unmarkSupplierOrdered: (storeId: string, productOrderNos: string[]) =>
    ownerclanResult(() => links().unmark(storeId, productOrderNos)),
  linkOwnerclanOrders: (storeId: string, orderNo: string, purchaseIds: string[]) =>
    ownerclanResult(() => links().link(storeId, orderNo, purchaseIds)),
  testOwnerclanLogin: (storeId: string, input: unknown) => testLogin(login, storeId, input),
})

/** Turns every failure into a code and a message for the seller. */
async function ownerclanResult<Data>(work: () => Data | Promise<Data>): Promise<IpcResult<Data>> {
  try {
    // The `await` has to stay inside the `try`, so that a rejected promise is caught like a direct
    // throw.
    return { ok: true, data: await work() }
  } catch (error) {
    const { category, message } = classifyOrderError(error)
    const own = error instanceof OwnerclanOrderError
    // Read from any error object, as the hint may have been attached after the error was made. It
    // is `undefined` once a stock report was rejected, and is then left out.
    const hint = isRecord(error) ? error.stockReportHint : undefined
    return {
      ok: false,
      error: {
        code: own ? error.code : `OC_${category.toUpperCase()}`,
        message: own ? error.message : message,
        ...(typeof hint === 'string' && { stockReportHint: hint }),
      },
    }
  }
}

const refused = (code: string, message: string): IpcResult<never> => ({ ok: false, error: { code, message } })

/** Tries what the seller typed. The page never has the saved password, so an empty one stands for that. */
async function testLogin(
  { getStore, verifyLogin, verified }: Omit<SupplierActionsDeps, 'ordering' | 'links'>,
  storeId: string,
  input: unknown,
): Promise<IpcResult> {
  if (storeId === '') return refused('INVALID_REQUEST', '스토어를 확인할 수 없습니다.')
  const typed = isRecord(input) ? input : {}
  let store: Store
  try {
    // Loaded outside `ownerclanResult`, so that a failure here is not taken for one of the
    // supplier's.
    store = await getStore(storeId)
  } catch {
    return refused('STORE_LOAD', '스토어 정보를 확인하지 못했습니다. 잠시 후 다시 시도하세요.')
  }
  const saved = { userName: store.ownerclanUserName ?? '', password: store.ownerclanPassword ?? '' }
  const { ownerclanUserName, ownerclanPassword } = typed
  // Unlike the password, an empty user name counts as typed. With 'hana' saved, {} tries 'hana',
  // but an empty name is refused below.
  const userName = typeof ownerclanUserName === 'string' ? ownerclanUserName : saved.userName
  const password =
    typeof ownerclanPassword === 'string' && ownerclanPassword !== '' ? ownerclanPassword : saved.password
  if (userName.trim() === '' || password === '') {
    return refused('OC_CREDENTIAL', '오너클랜 아이디와 비밀번호를 입력하세요.')
  }
  const result = await ownerclanResult(async () => {
    await verifyLogin(userName, password)
  })
  // Both parts must equal the saved ones. A new password that works says nothing about the saved
  // account, so it is not passed on. Typing the saved values by hand does count.
  if (result.ok && userName === saved.userName && password === saved.password) verified(storeId, userName)
  return result
}
