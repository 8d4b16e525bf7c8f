import { outside } from '../../shared/base/outside-text'
import type { SoldOutOption } from '../../shared/products/center/center-product'
import { optionValueKey } from '../../shared/products/center/option-pairs'
import type { TaskStoreResult } from '../../shared/tasks/task-record'
import type { Ending, TaskHandler, TaskRun } from './handler'
import {
  attributesOf,
  isInStock,
  type NoticeItem,
  productIn,
  productNameIn,
  soldOutOptionsIn,
} from './notice-payload'
import { suspendedText } from './removal'
import {
  describeOptions,
  forEachProduct,
  type PreparedStore,
  prepareStore,
  SUSPENDED_FOLLOW_UP,
  writeOrSuspend,
} from './store-steps'

const INVALID = '품절 작업 데이터가 올바르지 않습니다'

/**
 * The supplier has sold out of a product or of some options, or has given the product up. Products that never sold are
 * deleted, the others are taken off sale.
 */
export const stockSoldOutHandler: TaskHandler = {
  itemKey(notice) {
    soldOutOptionsIn(notice, INVALID)
    return productIn(notice, INVALID).itemKey
  },
  run: stockSoldOutTask,
}

async function stockSoldOutTask(run: TaskRun): Promise<TaskStoreResult | Ending> {
  const { notification } = run
  const payload = productIn(notification, INVALID)
  const named = soldOutOptionsIn(notification, INVALID)
  /** Undefined for the whole product. */
  const optionsOf = (item: NoticeItem) =>
    notification.type === 'option.soldout' ? stillSoldOut(named, item) : lostOptions(item)
  const prepared = await prepareStore(run, payload, (item) => {
    const options = optionsOf(item)
    const isBack = options ? options.length === 0 : isAvailable(item)
    return isBack ? { state: 'skipped', result: '오너클랜에서 다시 판매 중' } : undefined
  })
  if ('answer' in prepared) return prepared.answer

  const { item, rows } = prepared
  const { itemKey } = payload
  const name = productNameIn(notification) ?? (rows[0]?.name || itemKey)
  const soldOut = optionsOf(item)
  return soldOut ? zeroOptions(run, prepared, { itemKey, name, soldOut }) : { rows, name: `${name} 품절` }
}

/** Deleting is final, so a product of which only some options are gone stays, whatever the notice calls it. */
function lostOptions({ status, options }: NoticeItem): SoldOutOption[] | undefined {
  if (!['optionSoldout', 'optionDiscontinued'].includes(status) || !options.some(isInStock)) return undefined
  return options
    .filter((option) => !isInStock(option))
    .map((option) => ({ attributes: attributesOf(option) }))
}

const isAvailable = ({ status, options }: NoticeItem) =>
  status === 'available' && (options.length === 0 || options.some(isInStock))

/** Leaves out the options that are back in stock. */
function stillSoldOut(soldOut: readonly SoldOutOption[], { options }: NoticeItem): SoldOutOption[] {
  const known = options.map((option) => ({ attributes: attributesOf(option), inStock: isInStock(option) }))
  return soldOut.filter(({ attributes }) => {
    const key = optionValueKey(attributes)
    const same = known.filter((option) => signature(option.attributes) === signature(attributes))
    const alike = same.length > 0 ? same : known.filter((option) => optionValueKey(option.attributes) === key)
    return key === '' || !alike.some(({ inStock }) => inStock)
  })
}

/** The same text for the same option, whatever the order of its attributes. */
const signature = (attributes: SoldOutOption['attributes']): string =>
  attributes
    .map(({ name, value }) => `${tidy(name)}:${tidy(value)}`)
    .toSorted()
    .join('|')

const tidy = (text: string) => text.trim().replaceAll(/\s+/g, ' ')

interface OptionTask {
  itemKey: string
  name: string
  soldOut: SoldOutOption[]
}

async function zeroOptions(
  { store: { storeId }, market, center, isStuck, isRepeated }: TaskRun,
  { item, rows }: PreparedStore,
  { itemKey, name, soldOut }: OptionTask,
): Promise<TaskStoreResult> {
  const options = market === 'naver' ? soldOut : soldOut.map((option) => withSupplierKey(option, item))
  const suspended: { id: string; reason: string }[] = []
  /** How many of the products lack each option. */
  const missing = new Map<string, { option: SoldOutOption; products: number }>()
  let zeroed = 0
  await forEachProduct(rows, async (id) => {
    const written = await writeOrSuspend(center, { storeId, market, id, itemKey, isStuck, isRepeated }, () =>
      center.zeroOptions(storeId, id, options),
    )
    if (!written.ok) {
      suspended.push({ id, reason: written.rejected })
      return
    }
    zeroed += written.value.zeroed.length
    for (const option of written.value.unmatched) {
      const key = signature(option.attributes)
      missing.set(key, { option, products: (missing.get(key)?.products ?? 0) + 1 })
    }
  })

  const result = `${outside(name)} 옵션 품절 — 품절 처리 ${zeroed}개`
  const [stopped] = suspended
  if (stopped !== undefined) {
    return {
      state: 'manual',
      url: center.centerEditUrl(storeId, stopped.id),
      result: `${result}, ${suspendedText(suspended)}(남은 옵션도 함께 멈춤) — ${SUSPENDED_FOLLOW_UP}`,
    }
  }
  const nowhere = [...missing.values()].filter(({ products }) => products === rows.length)
  if (nowhere.length === 0) return { state: 'done', result }
  const names = describeOptions(nowhere.map(({ option }) => option))
  return {
    state: 'manual',
    url: center.centerEditUrl(storeId, rows[0]?.id),
    result: `${result}, 센터에서 찾지 못한 옵션: ${names} — 센터에서 처리`,
  }
}

/** Other marketplaces than SmartStore know options by the supplier's codes. */
function withSupplierKey(option: SoldOutOption, { options }: NoticeItem): SoldOutOption {
  const own = signature(option.attributes)
  const { key } = options.find((known) => signature(attributesOf(known)) === own) ?? {}
  return typeof key === 'string' ? { ...option, key } : option
}
