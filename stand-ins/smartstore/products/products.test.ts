import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { standInSmartstore } from '..'
import { hanaNaver } from '../../seed'
import { INIT, likeAPage, testCaller } from '../test-caller'
import type { ProductForm } from './product'

const { center, account, logIn, products, protection } = standInSmartstore()
// Lifts the limit on calls, so that the number of requests in these tests plays no part in their
// results.
protection.limit = { calls: Number.POSITIVE_INFINITY, withinMs: 0 }
const [living, camping] = account(hanaNaver.naverId).channels
const accountId = living?.accountId ?? ''
const from = (screen: string) => ({
  ...likeAPage,
  'x-current-statename': screen,
  'x-to-statename': screen,
})
const list = from('main.product.origin-list')
const edit = from('main.product.edit')
let ask: ReturnType<typeof testCaller>

beforeEach(async () => {
  ask = testCaller(center, logIn(hanaNaver.naverId))
  await ask('GET', INIT)
})

/**
 * Sends a complete search, because the route compares many of these fields with fixed values. The
 * fields in more come last and replace the defaults.
 */
const search = (more: object) =>
  ask(
    'POST',
    '/api/products/list/search',
    {
      searchKeywordType: 'SELLER_CODE',
      searchKeyword: '',
      productName: '',
      modelName: '',
      manufacturerName: '',
      brandName: '',
      searchPeriodType: 'PROD_REG_DAY',
      fromDate: '',
      toDate: '',
      channelServiceTypes: ['STOREFARM', 'WINDOW'],
      searchOrderType: 'REG_DATE',
      productStatusTypes: [],
      sort: [],
      page: 0,
      size: 200,
      ...more,
    },
    list,
  )

test('finds codes that only contain the text, in the other stores of the account too', async () => {
  products.add(accountId, { code: 'QV_WAAAAA1', name: '컵', price: 9000 })
  products.add(accountId, { code: 'QV_WAAAAA1-2', name: '컵 2', price: 9000 })
  products.add(camping?.accountId ?? '', { code: 'QV_WAAAAA1', name: '컵 3', price: 9000 })
  // The three hits show both rules at once: the code ending in -2 only contains the text, and the
  // third product is in the other store.
  const found = await search({ searchKeyword: 'QV_WAAAAA1' })
  expect(found).toMatchObject({ total: 3, content: [{ id: expect.any(Number) }, {}, {}] })
  // Page 100 with 100 rows would end at row 10,100, past the limit of 10,000.
  expect(await search({ page: 100, size: 100 })).toMatchObject({ code: 'BAD_REQUEST' })
})

test('saves a form whole, counts its stock, and refuses what the edit screen would', async () => {
  const option = { name: '색상', values: ['빨강', '파랑'] }
  const { id } = products.add(accountId, { code: 'QV_WAAAAA2', name: '의자', price: 20_000, option })
  const form: ProductForm = await ask('GET', `/api/products/${id}`)
  const rows = form.product.detailAttribute.optionInfo.optionCombinations ?? []
  // The rows belong to form, so changing them here changes what save sends. Their price of 0 is
  // enough for the price rule while no row has stock.
  for (const row of rows) row.stockQuantity = 0
  const save = (body: object) => ask('PATCH', '/api/products', { savedTemplate: {}, ...body }, edit)
  expect(await save(form)).toEqual({ productId: id })
  // Includes the chair: saving it with no stock in any row turned it from SALE to OUTOFSTOCK.
  expect(products.counts(accountId).OUTOFSTOCK).toBe(38)

  // The stored product has deliveryInfo, so a body without it is refused as a whole, with no list
  // of mistakes.
  const { deliveryInfo: _left, ...half } = form.product
  expect(await save({ ...form, product: half })).toMatchObject({ code: 'ERROR' })
  // Breaks two rules at a sale price of 20,000: no row is left at price 0, and 15,000 is above the
  // half, 10,000. The array in the expectation has to match in length, so exactly two mistakes are
  // required.
  for (const row of rows) row.price = 15_000
  expect(await save(form)).toMatchObject({ invalidInputs: [{ name: 'optionCombinations.price' }, {}] })
  // The prices are still wrong, but a group without optionType and sortType is refused before the
  // field rules run, hence ERROR and no list.
  form.product.detailAttribute.optionInfo.options = [{ groupName: '색상' }]
  expect(await save(form)).toMatchObject({ code: 'ERROR' })
})

test('changes many products in one job, one job at a time', async () => {
  // Only Date is faked. The clock stands still between requests, so the job can't finish before
  // the test moves the time, while promises and timers work as usual.
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const one = products.add(accountId, { code: 'QV_WAAAAA3', name: '선반', price: 9000 })
  const kept = products.add(
    accountId,
    { code: 'QV_WAAAAA4', name: '매트', price: 9000 },
    { trouble: 'refused' },
  )
  const elsewhere = products.add(camping?.accountId ?? '', { code: 'QV_WAAAAA5', name: '컵', price: 9000 })
  const remove = (productNos = [one.id, kept.id]) =>
    ask(
      'PATCH',
      '/api/products/bulk-update?_action=updateProductStatusType',
      { productNos, productStatusType: 'DELETE', productBulkUpdateType: 'DELETE' },
      list,
    )
  // One product of another store makes the whole request fail. The next call still gets STARTED,
  // which shows that no job was left behind.
  expect(await remove([one.id, elsewhere.id])).toMatchObject({ code: 'BAD_REQUEST' })
  const progress = () => ask('GET', '/api/products/bulk-update?_action=getBulkUpdateProgressResult')
  expect(await remove()).toEqual({ data: { status: 'STARTED' } })
  expect(await remove()).toEqual({ data: { status: 'ALREADY_PROGRESS' } })
  expect(await progress()).toMatchObject({ completed: false })
  vi.advanceTimersByTime(100)
  // A product that refuses the change does not stop the job: it is reported with its message, and
  // the other one is still changed.
  expect(await progress()).toMatchObject({
    completed: true,
    productBulkUpdateResultVO: {
      successIds: [one.id],
      resultMessage: { [kept.id]: { message: '변경이 제한된 상품입니다.' } },
    },
  })
  // The lookup hides products with the status DELETE, which is how the removal shows.
  expect(products.find(accountId, one.id)).toBeUndefined()
})
