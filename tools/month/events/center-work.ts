import { DAY, HOUR } from '../../../shared/base/time'
import { type Listing, offersOf } from '../listings'
import type { Seller } from '../seller'
import type { Shop, World } from '../world'
import { anyTime, type Plan } from './plan'
import { sellOut } from './supplier'

/** What happens to products in the seller centers, past the application. */
export function planCenterWork(plan: Plan, world: World, seller: Seller) {
  const { dice, shops, backend } = world
  const happen = (change: (shop: Shop, product: Listing) => unknown) =>
    plan(anyTime(world), () => {
      const shop = dice.pick(shops)
      const products = offersOf(world, shop)
      if (products.length > 0) change(shop, dice.pick(products))
    })
  happen((shop, product) => end(world, shop, product))
  happen((shop, product) => breakDown(world, shop, product))
  // Some of them are sold there already, or are just being registered.
  happen((shop, { item }) => {
    const codes = [
      item?.key ?? '',
      ...Array.from({ length: 5 }, () => dice.pick(backend.pool.products).productId),
    ]
    if (seller.isAtWork) void seller.does('actions:registerByOwnerclanCodes', shop.storeId, codes)
  })
}

/** The seller stops the sale of the product, or deletes it. */
function end(world: World, shop: Shop, listing: Listing) {
  const { toss, time, ended, history } = world
  const { productNo, code } = listing
  const product = shop.market === 'toss' && toss.products.find(shop.accountId, productNo, time.now())
  if (product) product.deletedAt = time.now()
  else stopSale(world, shop, listing)
  ended.add(`${shop.storeId} ${productNo}`)
  history.add(`seller: ends ${productNo} ${code} in the center of ${shop.title}`)
}

export function stopSale(
  { smartstore, toss, st11, time }: World,
  { market, accountId }: Shop,
  { productNo }: Listing,
) {
  if (market === 'smartstore') {
    const product = smartstore.products.byChannelNo(accountId, productNo)
    if (product) product.form.product.statusType = 'SUSPENSION'
  } else if (market === 'toss') {
    for (const item of toss.products.find(accountId, productNo, time.now())?.items ?? []) item.isHide = true
  } else {
    const product = st11.products.get(accountId)?.find(({ prdNo }) => String(prdNo) === productNo)
    if (product) product.selStatCd = '105'
  }
}

/** For a day the center fails at every change of this product, and at no other. Meanwhile the supplier sells out of it. */
function breakDown(world: World, { market, title }: Shop, { productNo, code, item }: Listing) {
  const { toss, st11, time, history } = world
  if (market === 'smartstore' || item === undefined) return
  const over =
    market === 'toss'
      ? toss.api.fail(`PUT /api-public/v2/shopping-internal/products/${productNo}`, { status: 500 })
      : st11.apis.fail(`PUT /product/hulk/v2/product/${productNo}/update`, { status: 500 })
  time.after(DAY, over)
  history.add(`${title} breaks down over ${productNo} ${code}`)
  time.after(HOUR, () => sellOut(world, item, 2 * DAY))
}
