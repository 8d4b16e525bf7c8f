import type { RegisterPreview, RegistrationProgress } from '../../../shared/products/registration-record'
import type { NaverAddressBookView } from '../../../shared/smartstore/address-book'
import { unknownGoods } from '../../../stand-ins/new-goods'
import { stores } from '../../../stand-ins/seed'
import { PATIENCE_MS, until } from '../../until'
import { ask } from '../ask'
import type { Demo, Step } from './step'

/** Its account was logged in by an earlier step. */
const [living] = stores
const storeId = JSON.stringify(living.storeId)
const COUNT = 10

const progressOf = ({ application }: Demo) =>
  ask<RegistrationProgress>(application, `productRegistration.get(${storeId})`)

/** Waits until the products stand on the store and have their search texts. */
async function registered(demo: Demo): Promise<RegistrationProgress> {
  const isDone = async () => {
    const { state, enrichRunning, result } = await progressOf(demo)
    return state !== 'running' && !enrichRunning && result?.enrichPending === 0
  }
  await until(isDone, 'the products are registered and completed', 3 * PATIENCE_MS)
  return progressOf(demo)
}

/** The products of these codes in the center that shoppers can find. */
const findable = ({ standIns }: Demo, codes: readonly string[]) =>
  codes.filter((code) => {
    const [product, another] = standIns.smartstore.products.byCode(living.naverAccountId, `QV_${code}`)
    const channel = Object(product?.form.singleChannelProductMap.STOREFARM)
    return another === undefined && Boolean(channel.channelProductName)
  })

export const registrationSteps: readonly Step[] = [
  {
    name: 'products-registered',
    async run(demo) {
      const { application } = demo
      const book = await ask<NaverAddressBookView>(application, `stores.naverAddresses(${storeId})`)
      const [release, refund] = [book.releaseAddresses[0]?.id, book.refundExchangeAddresses[0]?.id]
      const addresses = JSON.stringify({ releaseAddressId: release, returnAddressId: refund })
      await ask(application, `stores.saveNaverAddresses(${storeId}, ${addresses})`)

      const preview = `actions.previewRandomProducts(${storeId}, { count: ${COUNT} })`
      const { candidates } = await ask<RegisterPreview>(application, preview)
      const codes = candidates.map(({ productId }) => productId)
      await ask(application, `actions.registerReviewedProducts(${storeId}, ${JSON.stringify(codes)})`)
      const { registered: count, error } = await registered(demo)
      const found = findable(demo, codes).length
      if (count !== COUNT || found !== COUNT) throw new Error(`${found} of ${count}: ${error ?? ''}`)
      return count
    },
  },
  {
    name: 'products-prepared',
    async run(demo) {
      const codes = unknownGoods.slice(0, COUNT).map(({ code }) => code)
      await ask(demo.application, `actions.registerByOwnerclanCodes(${storeId}, ${JSON.stringify(codes)})`)
      const { prepared, result, error } = await registered(demo)
      const pooled = demo.standIns.backend.pool.products.filter(({ productId }) => codes.includes(productId))
      const left = [...(result?.failed ?? []), ...(result?.excluded ?? [])]
      const done = findable(demo, codes).length + left.length
      if (prepared !== COUNT || done !== COUNT || pooled.length === 0) {
        throw new Error(`${done} of ${prepared}: ${error ?? JSON.stringify(left)}`)
      }
      return pooled.length
    },
  },
]
