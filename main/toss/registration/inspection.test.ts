import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { DAY } from '../../../shared/base/time'
import type { DiagLogInput } from '../../../shared/diagnostics/log-record'
import type { OrderLine } from '../../../shared/orders/order-line'
import type { PreparedProduct } from '../../../shared/products/prepared-product'
import { productOptions } from '../../../shared/products/testing'
import type { ProductForm, Reasons } from '../../../stand-ins/toss/products/product'
import { tossStore } from '../../../stand-ins/seed'
import { someTossStore, testRegistration, tossPoolOf } from '../../../tools/testing/toss-registration'
import { tossSetup } from '../../../tools/testing/toss-setup'
import { systemClock } from '../../base/clock'
import { recordedLog } from '../../diagnostics/recorded-log'
import { FakeCatalog } from '../../market/products/fake-catalog'
import { fakeRun, poolWith } from '../../market/products/registration/fake-run'
import { StoreSetupError } from '../../market/products/registration/registration'
import { MarketLaneTimeoutError } from '../../market/traffic/lane'
import { SoldHistories } from '../../market/orders/sold-history'
import { makeTossRegistration } from './make-registration'
import { textsIn } from './inspection'
import { TrackedProducts } from './tracked-products'

const { storeId, toss } = tossStore
const { merchantId } = toss
const CODE = 'QV_W000001'
const CUP = 90101
const POT = 90102

let setup: Awaited<ReturnType<typeof tossSetup>>
let log: DiagLogInput[]
let orders: OrderLine[]
/** What buyers have ordered since the last collection. */
let latest: OrderLine[]
let parts: ReturnType<typeof testRegistration>
let tracked: TrackedProducts
let lateMs: number
let app: ReturnType<typeof makeTossRegistration>

beforeAll(async () => {
  setup = await tossSetup()
  setup.registration.mostPerMinute = 1000
})
afterAll(() => setup.close())
beforeEach(() => {
  const folder = mkdtempSync(join(tmpdir(), 'toss-inspection-'))
  const file = (name: string) => join(folder, name)
  log = recordedLog()
  orders = []
  latest = []
  parts = testRegistration()
  lateMs = 0
  // It sleeps no longer than a moment.
  const clock = { ...systemClock, now: () => Date.now() + lateMs, sleep: async () => {} }
  tracked = new TrackedProducts({ clock, file })
  app = makeTossRegistration({
    clock,
    file,
    governor: setup.governor,
    http: setup.http,
    center: setup.access,
    tracked,
    sold: new SoldHistories({ clock, folder: file('sold') }),
    catalog: new FakeCatalog(),
    orders: () => orders,
    ...parts,
    async readLatestOrders() {
      orders = latest
      return true
    },
  })
  setup.api.clearFailures()
  setup.products.deleteMs = 0
  setup.products.verdicts.clear()
  return () => {
    for (const { id } of there()) setup.products.forget(merchantId, id)
    rmSync(folder, { recursive: true })
  }
})

const there = () => setup.products.byCode(merchantId, CODE)
const pass = () => app.inspection.pass(storeId, async () => {})
const followed = () => tracked.inspected(storeId)
const codes = () => log.map(({ code }) => code)

const runOf = (itemKey: string) =>
  fakeRun(
    { storeId, store: someTossStore, request: { ids: [itemKey] } },
    poolWith(() => parts.api.products),
  )

/** Registers a product whose inspections end so, one after another. */
async function registered(refusals: readonly (Reasons | undefined)[], more: Partial<PreparedProduct> = {}) {
  parts.api.products = tossPoolOf(1, more)
  setup.products.verdicts.set(
    CODE,
    refusals.map((reasons) => ({ reasons })),
  )
  const run = runOf('W000001')
  await app.products.registration.register(run)
  expect(run.result).toMatchObject({ registered: [{}] })
  return there()[0]!
}

const refused = (reason: string): Reasons => ({ productReasons: [{ detail: { reason } }] })

test('a product that has passed is no longer followed', async () => {
  const product = await registered([undefined])
  product.inspection = 'LLM_INSPECTION_IN_PROGRESS'
  await pass()
  expect(followed()).toHaveLength(1)
  product.inspection = 'COMPLETE'
  await pass()
  expect([followed(), there()]).toEqual([[], [product]])
})

test.each(['판매 금지 상품입니다', '알 수 없는 사유'])(
  'a product that no correction can help is taken off for good: %s',
  async (reason) => {
    await registered([refused(reason)])
    await pass()
    expect([there(), followed(), tracked.blocked(storeId)]).toEqual([[], [], ['W000001']])
  },
)

test('a product in the wrong category is registered in another one, once', async () => {
  const old = await registered([refused('카테고리가 맞지 않습니다'), refused('카테고리가 맞지 않습니다')])
  expect(old.form.leafCategoryId).toBe(CUP)
  const questions: string[] = []
  parts.api.answer = (question) => {
    questions.push(question)
    return { categoryId: POT }
  }
  // The list still has the old one, with the same code.
  setup.products.deleteMs = 60_000
  await pass()
  expect([there(), followed()]).toMatchObject([[], [{ deleted: true, replacementCategoryId: POT }]])
  const run = runOf('W000001')
  await app.products.registration.register(run)
  expect(run.result).toMatchObject({ excluded: [{}], registered: [] })
  await pass()
  const [replacement] = there()
  expect(replacement?.form.leafCategoryId).toBe(POT)
  await pass()
  // It was refused again.
  expect([there(), followed(), tracked.blocked(storeId)]).toEqual([[], [], ['W000001']])
  expect(questions).toHaveLength(1)
})

test.each([
  ['대표 이미지에 여백이 있습니다', (form: ProductForm) => form.productThumbnails[0]?.productThumbnailUrl],
  ['이미지를 다운로드할 수 없습니다', (form: ProductForm) => form.productDescriptionHtml.html],
])('pictures are stored anew: %s', async (reason, picture) => {
  const product = await registered([refused(reason), undefined])
  const before = picture(product.form)
  // Meanwhile the seller gives it another price.
  const reprice = () => void (product.items[0]!.regularSalePrice = 20_000)
  setup.api.fail('POST /api-public/v2/shopping-internal/products/files/upload-url', {
    times: 1,
    change: reprice,
  })
  await pass()
  expect(followed()).toMatchObject([{ corrections: 1 }])
  expect(picture(product.form)).not.toBe(before)
  expect(product.items[0]?.regularSalePrice).toBe(20_000)
  expect(product.form.productThumbnails).toHaveLength(1)
  await pass()
  expect([followed(), there()]).toEqual([[], [product]])
})

test('the pieces of each option are counted anew, or the product goes', async () => {
  const options = productOptions(['색상'], { '빨강 2개': [1000, 5], '파랑 3개': [1000, 5] })
  const product = await registered([refused('구매옵션 수량'), undefined], {
    options,
    title: '수납 바구니',
    titleWords: undefined,
  })
  expect(product.form.leafCategoryId).toBe(90201)
  const counts = () =>
    product.items.map(({ salesOptions }) =>
      salesOptions.flatMap(({ salesOptionValue: { type, value } }) => (type === 'NUMBER' ? value : [])),
    )
  const right = counts()
  for (const { salesOptions } of product.items) {
    for (const option of salesOptions) {
      if (option.salesOptionValue.type === 'NUMBER')
        option.salesOptionValue = { ...option.salesOptionValue, value: 50 }
    }
  }
  await pass()
  expect([counts(), followed()]).toMatchObject([right, [{ corrections: 1 }]])
  expect(codes()).toContain('TOSS_REJECT_OPTION_VALUES')
})

test('a product that has sold is never deleted, not even a moment ago', async () => {
  await registered([refused('판매 금지')])
  // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- what the proof looks at
  latest = [{ storeId, sellerProductCode: CODE, productOrderStatus: 'PAYED' } as OrderLine]
  await pass()
  expect([there().length, followed(), tracked.blocked(storeId)]).toEqual([1, [], []])
})

test('a product that the seller deletes while it gets another category is not registered again', async () => {
  const product = await registered([refused('카테고리가 맞지 않습니다')])
  parts.api.answer = () => ({ categoryId: POT })
  const { forProducts } = parts.templates
  parts.templates.forProducts = async () => {
    throw new StoreSetupError('TOSS_TEMPLATES', '양식이 없습니다.', '고르세요.')
  }
  await pass()
  expect(followed()).toMatchObject([{ replacementCategoryId: POT }])
  setup.products.forget(merchantId, product.id)
  parts.templates.forProducts = forProducts
  await pass()
  expect([there(), followed(), tracked.blocked(storeId)]).toEqual([[], [], []])
})

test('a product that the seller deletes while its new category is chosen is not registered again', async () => {
  const product = await registered([refused('카테고리가 맞지 않습니다')])
  parts.api.answer = () => {
    setup.products.forget(merchantId, product.id)
    return { categoryId: POT }
  }
  await pass()
  expect([there(), followed(), tracked.pending(storeId)]).toEqual([[], [], []])
})

test.each([
  ['not sent again when Toss had accepted it', 0],
  ['sent again when it may never have arrived', 1],
])('a product that never shows up in its new category is %s', async (_, count) => {
  await registered([refused('카테고리가 맞지 않습니다')])
  parts.api.answer = () => ({ categoryId: POT })
  if (count > 0)
    setup.api.fail('POST /api-public/v2/shopping-internal/products', { ending: 'dropped', times: 1 })
  await pass()
  expect([there().length, tracked.pending(storeId)]).toMatchObject([1 - count, [{ corrections: 1 }]])
  // The seller deletes it before the list is read.
  for (const { id } of there()) setup.products.forget(merchantId, id)
  lateMs = 3 * DAY
  await pass()
  expect([there().length, followed().length]).toEqual([count, count])
})

test('a product that is on sale with one refused option goes only if nobody has just ordered it', async () => {
  const product = await registered([refused('판매 금지')])
  // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- what the proof looks at
  latest = [{ storeId, sellerProductCode: CODE, productOrderStatus: 'PAYED' } as OrderLine]
  const onSale = {
    productInspectionStatus: 'COMPLETE',
    summaryStatus: { status: 'SELLING', label: '판매중' },
  }
  setup.api.fail('GET /api-public/v2/shopping-internal/product-items/grouped-by-products', {
    change({ success }) {
      for (const row of success.items) Object.assign(row, onSale)
    },
  })
  await pass()
  expect([there(), followed(), tracked.blocked(storeId)]).toEqual([[product], [], []])
})

test('a product that the seller has mended before it was deleted stays', async () => {
  const product = await registered([refused('판매 금지')])
  setup.api.fail('POST /api-public/v2/shopping-internal/products/delete/by-product-ids', {
    status: 500,
    times: 1,
  })
  await pass()
  expect(followed()).toMatchObject([{ permanentReason: '판매 금지' }])
  product.inspection = 'IN_PROGRESS'
  await pass()
  product.inspection = 'COMPLETE'
  await pass()
  expect([there(), followed(), tracked.blocked(storeId)]).toEqual([[product], [], []])
})

test('a product is not given up because the store lacks a setting', async () => {
  await registered([refused('카테고리')])
  parts.api.answer = () => ({ categoryId: POT })
  const { forProducts } = parts.templates
  parts.templates.forProducts = async () => {
    throw new StoreSetupError('TOSS_TEMPLATES', '양식이 없습니다.', '고르세요.')
  }
  for (let times = 0; times < 3; times++) {
    await pass()
  }
  expect(there()).toHaveLength(1)
  parts.templates.forProducts = forProducts
  await pass()
  expect(followed()).toMatchObject([{ deleted: true, replacementCategoryId: POT }])
})

test('a corrected product stays although the list still shows its refusal', async () => {
  const product = await registered([refused('대표 이미지에 여백이 있습니다'), undefined])
  await pass()
  expect(followed()).toMatchObject([{ corrections: 1 }])
  const late = {
    productInspectionStatus: 'REJECTED',
    summaryStatus: { status: 'REJECTED', label: '확인 필요' },
  }
  setup.api.fail('GET /api-public/v2/shopping-internal/product-items/grouped-by-products', {
    change({ success }) {
      for (const row of success.items) Object.assign(row, late)
    },
  })
  await pass()
  expect([there(), followed().length]).toEqual([[product], 1])
  setup.api.clearFailures()
  await pass()
  expect([there(), followed()]).toEqual([[product], []])
})

test('a product is not given up because Toss answers in another form', async () => {
  await registered([refused('대표 이미지 비율')])
  setup.api.fail('GET /api-public/v2/shopping-internal/products/:id', {
    change: ({ success }) => void (success.items[0].quantity = '100'),
  })
  for (let times = 0; times < 3; times++) {
    await pass()
  }
  expect([there().length, followed()]).toMatchObject([1, [{ corrections: 0 }]])
})

test.each([
  ['the language model is out of order', () => Object.assign(new Error('offline'), { cls: 'network' }), 1],
  ['the browser has crashed', () => new Error('Target closed'), 1],
  ['other work goes on for too long', () => new MarketLaneTimeoutError('toss', '', undefined, 600_000), 1],
  ['the language model knows no category', undefined, 0],
])('when %s', async (_, failure, left) => {
  await registered([refused('카테고리')])
  parts.api.answer = () => {
    if (failure) throw failure()
    return { categoryId: 'NONE' }
  }
  for (let times = 0; times < 3; times++) {
    await pass().catch(() => {})
  }
  expect([there().length, followed().length]).toEqual([left, left])
})

test('a pass ends when other work goes on for too long: each further product would wait as long', async () => {
  parts.api.products = tossPoolOf(2)
  const run = fakeRun(
    { storeId, store: someTossStore, request: { count: 2 } },
    poolWith(() => parts.api.products),
  )
  await app.products.registration.register(run)
  const late = new MarketLaneTimeoutError('toss', '', undefined, 600_000)
  const { products } = setup.access
  const first = products.work.bind(products)
  const work = vi.spyOn(products, 'work').mockRejectedValue(late).mockImplementationOnce(first)
  onTestFinished(() => work.mockRestore())
  await expect(pass()).rejects.toBe(late)
  expect(work).toHaveBeenCalledTimes(2)
})

test('while Toss wants no more requests, nothing is counted or deleted', async () => {
  await registered([refused('대표 이미지 비율')])
  setup.api.fail('PUT /api-public/v2/shopping-internal/products/:id', { status: 429, times: 1 })
  await expect(pass()).rejects.toMatchObject({ status: 429 })
  setup.governor.clearCooldown('toss', 'test')
  setup.api.fail('PUT /api-public/v2/shopping-internal/products/:id', {
    times: 3,
    body: { resultType: 'FAIL', error: { reason: '상품 정보 변경할 수 없는 상태: IN_PROGRESS' } },
  })
  for (let times = 0; times < 3; times++) {
    await pass()
  }
  expect(followed()).toMatchObject([{ corrections: 0 }])
  expect(followed()[0]).not.toHaveProperty('failures')
  await pass()
  expect(followed()).toMatchObject([{ corrections: 1 }])
})

test('all texts of a refusal count', () => {
  expect(textsIn({ a: [{ b: '하나', c: 7 }, ' '], d: { e: null, f: '둘' } })).toEqual(['하나', '둘'])
})
