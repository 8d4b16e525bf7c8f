/*
 * Serves an account its notifications by period, and offers two events that add a notification to
 * every account. A supplier notice first hands the item's present state to `changed` and only then
 * stores the notification, so the products on offer are already up to date when a client reads the
 * news. A notice from the maker carries just a title and a body.
 */
import { randomUUID } from 'node:crypto'
import type { ServerNotification } from '../../shared/notices/server-notification'
import { json } from '../server'
import { type Account, type BackendSite, accountOf, pageOf, refusal } from './account'

/** The supplier's notices about a product, which the application applies to the stores. */
const SUPPLIER_NOTICES = new Map([
  ['product.soldout', '상품 품절'],
  ['product.discontinued', '상품 단종'],
  ['product.price', '상품 가격 변경'],
  ['product.restocked', '상품 재입고'],
  ['option.soldout', '옵션 품절'],
  ['option.price', '옵션 가격 변경'],
  ['option.changed', '옵션 변경'],
  ['option.restocked', '옵션 재입고'],
])

/** A product as the supplier has it. */
export interface SupplierItem {
  name: string
  status: string
  price: number
  shippingFee: number
  options: {
    key: string | number
    price: number
    quantity: number
    optionAttributes: { name: string; value: string }[]
  }[]
}

/** What a notice tells about a product: its whole state at that moment. */
function payloadOf(itemKey: string, { name, status, price, shippingFee, options }: SupplierItem) {
  // Keys may be numbers at the supplier; here they become text, as `followSupplier` does for the
  // pool, so the two can be compared.
  const known = options.map((option) => ({ ...option, key: String(option.key) }))
  // An option counts as sold out by its quantity alone. One with quantity 0 stands both in
  // `soldOutOptions` and in `oc.options`.
  return {
    itemKey,
    productName: name,
    soldOutOptions: known
      .filter(({ quantity }) => quantity === 0)
      .map(({ key, optionAttributes: attributes }) => ({ key, attributes })),
    oc: { status, price, shippingFee, options: known },
  }
}

interface NotificationOptions {
  now: () => number
  /** Asks the supplier, as the backend does before each notice. */
  supplierItem: (itemKey: string) => SupplierItem | undefined
  /** The same news reaches the products that the backend offers to the stores. */
  changed: (itemKey: string, item: SupplierItem) => void
}

export function notificationRoutes(
  site: BackendSite,
  accounts: readonly Account[],
  { now, supplierItem, changed }: NotificationOptions,
) {
  site.on('GET /notifications', (call) => {
    const [since, until] = [Number(call.query.since), Number(call.query.until)]
    // The comparison is negated so that a missing or unreadable bound, which becomes NaN, is
    // refused as well; `since > until` would let it through.
    if (!(since <= until)) throw refusal(400, 'PERIOD_INVALID', '조회 기간을 확인하세요.')
    // Both ends belong to the period, so a notification made exactly at a shared boundary shows up
    // in two adjoining periods.
    const inTime = accountOf(call).notifications.filter(
      ({ createdAt }) => createdAt >= since && createdAt <= until,
    )
    return json(pageOf(inTime, call.query))
  })

  const tell = (notice: Omit<ServerNotification, 'notificationId' | 'createdAt'>) => {
    // One object goes to all accounts, with the same id and time.
    const notification = { notificationId: randomUUID(), createdAt: now(), ...notice }
    for (const account of accounts) account.notifications.push(notification)
    return notification
  }

  site.event('supplier-notice', {
    title: `The supplier reports a product (${[...SUPPLIER_NOTICES.keys()].join(', ')})`,
    fields: ['type', 'itemKey'],
    run({ type = '', itemKey = '' }) {
      // An empty field counts as left out, which the parameter defaults alone would not do.
      const kind = type || 'product.soldout'
      const key = itemKey || 'WR00001'
      const item = supplierItem(key)
      if (item) changed(key, item)
      // An unknown type serves as its own title. An item that the supplier does not have is named
      // by its key, and its payload lacks `oc`.
      return tell({
        handler: 'system',
        type: kind,
        title: SUPPLIER_NOTICES.get(kind) ?? kind,
        body: item?.name ?? key,
        payload: item ? payloadOf(key, item) : { itemKey: key, soldOutOptions: [] },
      })
    },
  })

  site.event('notice', {
    title: 'The maker sends the sellers a notice',
    fields: ['title', 'body'],
    run: ({ title = '', body = '' }) =>
      tell({ handler: 'human', type: 'announcement', title: title || '서비스 점검 안내', body }),
  })
}
