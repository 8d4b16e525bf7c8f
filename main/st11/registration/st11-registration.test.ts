/*
 * Runs registrations from end to end against a fake seller office, from choosing products to
 * completing what was uploaded. The office and its governor live for the whole file, while the
 * folder, clock, catalog and product pool are new for each test. `open()` builds the application's
 * objects on that folder, so calling it twice within a test acts as a restart. Most tests spoil
 * one answer of the office, run `register` and then compare three things: the run's result, the
 * office's own products and the log.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { DEFAULT_APP_SETTINGS } from '../../../shared/account/app-settings'
import { HOUR, MINUTE } from '../../../shared/base/time'
import type { DiagLogInput } from '../../../shared/diagnostics/log-record'
import type { PreparedProduct } from '../../../shared/products/prepared-product'
import type { RegistrationRequest } from '../../../shared/products/registration-record'
import { preparedProduct } from '../../../shared/products/testing'
import { hanaSt11, st11Store } from '../../../stand-ins/seed'
import type { Product } from '../../../stand-ins/st11/products'
import { st11Setup } from '../../../tools/testing/st11-setup'
import { recordedLog } from '../../diagnostics/recorded-log'
import { FakeCatalog } from '../../market/products/fake-catalog'
import { fakePreview, fakeRun, poolWith } from '../../market/products/registration/fake-run'
import {
  type RegistrationRun,
  refusal,
  StoreSetupError,
} from '../../market/products/registration/registration'
import { MarketLaneTimeoutError } from '../../market/traffic/lane'
import type { St11Center } from '../center/st11-center'
import { makeSt11Registration } from './make-registration'
import { poolOf, settingsOf } from './testing'

const UPLOAD = 'POST /product/UnitProductRegAjaxAction.tmall'
const store = settingsOf(st11Store)
const { storeId } = store
const st11Delivery = {
  [storeId]: {
    sendAddressSeq: 12,
    returnAddressSeq: 21,
    sendCloseTemplateNo: 7002,
    returnFee: 2500,
    exchangeFee: 5000,
  },
}

/**
 * Helpers read `now` and `pool` at the moment of use, so a test may move the clock or swap the
 * pool after `open()`.
 */
let setup: Awaited<ReturnType<typeof st11Setup>>
let folder: string
let log: DiagLogInput[]
let catalog: FakeCatalog
let now: number
let pool: PreparedProduct[]
let own: Product[]
/**
 * Replaces the governor's own `yieldUnit` in `open()`, so a run does not wait there for other
 * work. The test about orders passes the real governor instead.
 */
const yieldUnit = vi.fn(async () => {})

beforeAll(async () => {
  setup = await st11Setup()
  // The store's settings choose this template. Its four days matter: the form gets another
  // template of the same length, and completion then sets 7002.
  setup.sendCloseTemplates.push({
    prdInfoTmpltNo: 7002,
    prdInfoTmpltNm: '4일',
    sendCloseClfCd: '01',
    sendCompletionTerm: 4,
  })
})
afterAll(async () => {
  await setup.close()
})

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'st11-registration-'))
  log = recordedLog()
  catalog = new FakeCatalog()
  now = Date.now()
  pool = poolOf(45)
  // The office keeps this very array for the seller. Uploaded products show up in it, and a test
  // can push one to act as somebody else. Assigning a new array later would cut that link.
  own = []
  setup.products.set(hanaSt11.sellerNo, own)
  setup.registrations.reset()
  yieldUnit.mockClear()
  // The governor is shared by all tests, so a cooldown brought on by one would otherwise hold up
  // the next.
  setup.governor.clearCooldown('st11', 'the next test')
  for (const site of [setup.office, setup.apis]) {
    site.clearFailures()
    site.forgetCalls()
  }
  // Vitest runs a function returned from `beforeEach` as the cleanup after that test.
  return () => rmSync(folder, { recursive: true })
})

/**
 * Pads to six digits: 3 becomes W000003. The office knows the same product by its seller code,
 * QV_W000003.
 */
const codeOf = (index: number) => `W${String(index).padStart(6, '0')}`

/** Begins like the application: on the files that the last one has left. */
const open = (
  settings = { ...DEFAULT_APP_SETTINGS, st11Delivery },
  more: Partial<Parameters<typeof makeSt11Registration>[0]> = {},
) => {
  const { products: opened, completions } = makeSt11Registration({
    registrations: { get: () => undefined, report() {} },
    clock: { ...fakeTimers, now: () => now, sleep: async () => {} },
    file: (name) => join(folder, name),
    governor: Object.assign(Object.create(setup.governor), { yieldUnit }),
    center: setup.center.products,
    getSettings: () => settings,
    catalog,
    pendingProductPreparation: () => [],
    ...more,
  })
  const { registration, filling } = opened
  const register = async (request: RegistrationRequest, more: Partial<RegistrationRun> = {}) => {
    // The outcome gathers on the run object, since `register` of the registration returns nothing
    // used here. When it rejects, this helper hands out no result, so a test that needs both makes
    // its own run.
    const run = fakeRun({ storeId, store, request, ...more }, backend)
    await registration.register(run)
    return run.result
  }
  return { registration, filling, completions, register }
}
/**
 * Takes a function, not the array, because tests assign a new `pool`. `open()` mentions this
 * constant before its declaration, which is fine as it is only read once a test runs.
 */
const backend = poolWith(() => pool)
const fakeTimers = { after: () => () => {}, every: () => () => {} }

const uploads = () => setup.registrations.uploads
/** Whether the product is as the seller wants it, and not only as the form left it. */
const isComplete = (product: Product) => {
  // An upload alone does not satisfy these conditions: the sending template 7002, for one, arrives
  // only with the later update. A product whose update failed therefore counts as not complete.
  const { selling, detailContent, option, delivery } = setup.details.of(product)
  return (
    selling.periodCode === '3y' &&
    detailContent.detail.includes('캠핑 컵') &&
    option.combination.items.length === 3 &&
    delivery.sendCloseTemplateNo === 7002 &&
    delivery.sendAddressSeq === 12
  )
}

test('45 products go up in three files, and each is completed', async () => {
  const idle = vi.fn(async () => {})
  const { register, registration, completions } = open()
  const result = await register({ count: 45 }, { idle })
  expect([result.registered.length, result.failed, result.excluded, result.stopped]).toEqual([
    45,
    [],
    [],
    undefined,
  ])
  expect(uploads().map((rows) => rows.length)).toEqual([20, 20, 5])
  // Three files have two gaps between them.
  expect(idle).toHaveBeenCalledTimes(2)
  expect(own.filter(isComplete)).toHaveLength(45)
  expect(own[0]).toMatchObject({ sellerPrdCd: 'QV_W000000', stckQty: 8, selStatCd: '103' })
  // The chosen sending time can't be in the form, so another one of as many days is.
  expect(uploads()[0]?.[0]).toMatchObject({ '발송예정일 설정': 7003, 닉네임: hanaSt11.nickname })
  // 500 a day less the 45 just registered leaves 455.
  expect([catalog.count(storeId), registration.allowance(storeId)]).toEqual([45, 455])
  expect(completions.isUnfinished(storeId)).toBe(false)
  expect(await open().register({ ids: [codeOf(3)] })).toMatchObject({
    registered: [],
    excluded: [{ productId: codeOf(3), reason: '이미 11번가에 등록된 상품입니다' }],
  })
  // A search by codes that comes empty is no proof that nothing is there.
  const nothing = '({"DATA_LIST":[],"TOTAL_COUNT":0})'
  // Only the search by seller code is emptied. `registeredCodes` must then go by the product
  // numbers in the catalog, first with a search by number and, for those still not found, with the
  // detail of each product.
  setup.office.fail('GET /product/SellProductAjaxAction.tmall?searchType=SELLERPRDCD', { body: nothing })
  expect((await open().register({ ids: [codeOf(3)] })).excluded).toHaveLength(1)
  expect(own).toHaveLength(45)
})

test('asks once about a category, and says why products are left out', async () => {
  const { registrations } = setup
  registrations.categories.set('11', { restrictionReasons: ['사업자 아님', '인증 필요'] })
  registrations.categories.set('12', { leaf: false })
  registrations.categories.set('13', { adultCertificationRequired: true })
  registrations.forbiddenWords.add('금지')
  const inCategory = (id: string) => ({ st11: { category: { id } } })
  const more = ['11', '12', '13', '14', '14', ''].map(inCategory)
  pool = poolOf(8).map((product, index) => ({ ...product, ...more[index] }))
  // `titleWords` is dropped so that the changed title reaches the name that the office judges.
  pool[6] = { ...poolOf(7)[6]!, title: '금지 컵', titleWords: undefined }
  // The name is made from the title words, but the recommendation is asked with the raw title. So
  // this product gets past the name and fails only for want of a category.
  pool[7] = {
    ...poolOf(8)[7]!,
    title: ' ',
    titleWords: { core: '컵', specs: [], keywords: [], modifiers: [] },
  }
  const result = await open().register({ ids: pool.map(({ productId }) => productId) })
  // These are products 0, 1, 2, 6 and 7 in the order of the request. The three between them pass.
  expect(result.excluded.map(({ reason }) => reason)).toEqual([
    '사업자 아님, 인증 필요',
    '리프 카테고리가 아닙니다',
    '성인인증 카테고리는 등록하지 않습니다',
    '상품명 클린체크 제외 (금지)',
    '카테고리를 추천받지 못했습니다',
  ])
  expect(result.registered).toHaveLength(3)
  // Three products get as far as their notice, and two of them share category 14, so two questions
  // are enough. The product with the forbidden word is turned away before its notice is asked for.
  const notices = setup.apis.calls('GET /product/bruce/selleroffice/v1/notifications')
  expect(notices.map(({ query }) => query.displayCategoryNo)).toHaveLength(2)
})

test('a category that 11번가 has given up keeps only its own products out', async () => {
  pool = poolOf(3)
  pool[0] = { ...pool[0]!, st11: { category: { id: '11', name: '', fullName: '' } } }
  // `categoryFacts` turns a 404 into an empty detail, which is then no leaf category. Any other
  // failure would be thrown on, and the empty log below shows that this one is not reported.
  setup.apis.fail('GET /product/bruce/selleroffice/v1/category/11/detail', { status: 404 })
  const result = await open().register({ count: 3 })
  expect(result.excluded).toMatchObject([{ productId: 'W000000', reason: '리프 카테고리가 아닙니다' }])
  expect([result.registered.length, result.stopped, log]).toEqual([2, undefined, []])
})

test('a product that the office refuses does not keep the others', async () => {
  const { registrations } = setup
  pool = poolOf(4)
  registrations.refused.set('QV_W000001', '금지어가 있습니다.')
  // A blank reason from the office is replaced by the general text expected below.
  registrations.refused.set('QV_W000002', ' ')
  registrations.unmentioned.add('QV_W000003')
  const result = await open().register({ count: 4 })
  expect(result.failed.map(({ reason }) => reason)).toEqual(['금지어가 있습니다.', '11번가 엑셀 등록 실패'])
  // The office says nothing about the last one, but lists it.
  expect(result.registered.map(({ productId }) => productId)).toEqual(['W000000', 'W000003'])
  expect(own.filter(isComplete)).toHaveLength(2)
  // Three rejected rows stand against two failed products: the unmentioned row counts as rejected
  // in the message, yet its product turns out to be listed and is registered after all.
  expect(log).toMatchObject([
    {
      code: 'ST11_BULK_ROWS_REJECTED',
      message: expect.stringContaining(
        '엑셀 4개 중 3개 행을 거절했습니다: "금지어가 있습니다." 1건(QV_W000001)',
      ),
    },
  ])
  // The message may name a product by its seller code, but not by its own wording.
  expect(log[0]?.message).not.toContain('캠핑')
})

test.each([
  ['the answer is lost', { carriedOut: true, ending: 'dropped' }],
  ['the office breaks down', { carriedOut: true, status: 502 }],
  [
    'the office fails at its work',
    {
      carriedOut: true,
      body: { error: '파일 업로드 처리 중 오류가 발생하였습니다. 내용을 확인 후 다시 시도해 주세요.' },
    },
  ],
  ['the answer is another one', { carriedOut: true, body: { list: [] } }],
] as const)('products are neither lost nor sent twice when %s', async (_, failure) => {
  pool = poolOf(3)
  // `carriedOut` makes the office do the work before its answer is spoiled, so the products exist
  // although the run can't know it from the reply. The failure happens once; a second upload would
  // succeed and show up as duplicates in `own`.
  setup.office.fail(UPLOAD, { times: 1, ...failure })
  const { register, completions } = open()
  const result = await register({ count: 3 })
  expect([result.registered.length, result.failed, own.length]).toEqual([3, [], 3])
  // The products were found by looking them up, but the run still ends early after an unclear
  // answer.
  expect(result.stopped).toBeTruthy()
  expect(log[0]).toMatchObject({ code: 'ST11_BULK_UPLOAD_UNCONFIRMED' })
  await completions.resume(storeId)
  expect(own.filter(isComplete)).toHaveLength(3)
  expect((await register({ count: 3 })).excluded).toHaveLength(3)
  expect(own).toHaveLength(3)
})

test('one product at which the office always breaks down keeps no others out of the store', async () => {
  pool = poolOf(1)
  const { register, completions } = open()
  // Fails the first update of whichever product it is. The product is on sale by then, so it
  // counts as registered, and only its completion is left over.
  setup.apis.fail('PUT /product/hulk/v2/product/:id/update', { times: 1, status: 500 })
  expect(await register({ count: 1 })).toMatchObject({ registered: [{}], failed: [] })
  // From here on the failure is tied to this one product number. The next run tries it again in
  // vain and must still complete its own three.
  setup.apis.fail(`PUT /product/hulk/v2/product/${own[0]?.prdNo}/update`, { status: 500 })
  pool = poolOf(4)
  const result = await register({ count: 3 })
  expect([result.registered.length, result.stopped, own.map(isComplete)]).toEqual([
    3,
    undefined,
    [false, true, true, true],
  ])
  expect(completions.isUnfinished(storeId)).toBe(true)
})

test('products that come later are found, and nobody sends them again meanwhile', async () => {
  pool = poolOf(3)
  // The office will list the products only 20 minutes after the upload. `reveal()` further down
  // brings them out without the wait.
  setup.registrations.createAfterMs = 20 * MINUTE
  setup.office.fail(UPLOAD, { times: 1, carriedOut: true, ending: 'dropped' })
  const first = await open().register({ count: 3 })
  const unclear = '등록 확인 불가: 엑셀 전송 후 결과를 받지 못했습니다. 센터에서 확인하세요.'
  expect(first.failed).toHaveLength(3)
  // `again` marks products that a later run may take up, unlike those the office has refused for
  // good.
  expect(first.failed.every(({ reason, again }) => reason === unclear && again)).toBe(true)
  // The application was started again.
  const { register, completions, filling } = open()
  // After the restart the three are held back as excluded, not failed. What is known of the
  // unclear upload has to come from the folder for this to work.
  expect((await register({ count: 3 })).excluded).toMatchObject([
    { reason: expect.stringContaining('결과를 확인하고 있습니다'), again: true },
    {},
    {},
  ])
  expect([uploads().length, filling.unfinished?.has(storeId)]).toEqual([1, true])
  // Filling the store needs no others in their place.
  expect(await filling.capacity(storeId)).toEqual({ current: 3 })
  setup.registrations.reveal()
  await completions.resume(storeId)
  expect(own.filter(isComplete)).toHaveLength(3)
  expect(completions.isUnfinished(storeId)).toBe(false)
  // Earlier the three counted as coming, now they count as listed. The sum stays at 3, so they
  // were neither dropped nor counted twice on the way.
  expect(await filling.capacity(storeId)).toEqual({ current: 3 })
})

test('a file that was never taken is soon free to be sent again, and forgotten after a day', async () => {
  pool = poolOf(2)
  // Without `carriedOut` the office has done nothing, but the run sees the same lost answer as in
  // the tests above.
  setup.office.fail(UPLOAD, { times: 1, ending: 'dropped' })
  const { register, completions } = open()
  await register({ count: 2 })
  // Just past an hour the unclear upload no longer holds its products back. Only W000000 is sent
  // again, so W000001 stays unconfirmed until the day has passed.
  now += HOUR + 1
  expect((await register({ ids: [codeOf(0)] })).registered).toHaveLength(1)
  now += 24 * HOUR
  await completions.resume(storeId)
  expect(completions.isUnfinished(storeId)).toBe(false)

  // Here it is certain that nothing has come of it.
  setup.office.fail(UPLOAD, { times: 1, status: 429 })
  // A 429 is a plain refusal, so nothing is left to look for. The store rests instead, for 30
  // minutes.
  const stopped = await register({ ids: [codeOf(1)] })
  expect(stopped).toMatchObject({ stopped: expect.stringContaining('30분 쉬었다가'), registered: [] })
  expect(completions.isUnfinished(storeId)).toBe(false)
  // Asked of newly built objects, so the rest must have been kept in the folder.
  expect(open().registration.rests.isOn(storeId)).toBe(true)
})

test('the office takes no more today', async () => {
  pool = poolOf(30)
  // The limit falls within the second file. The first takes 20, the next 10 would make 30, and the
  // file is refused as a whole, so 20 are registered and not 25.
  setup.registrations.dailyLimit = 25
  // 23:59 in Korea.
  now = Date.parse('2026-03-01T14:59:00Z')
  const { register, registration } = open()
  const result = await register({ count: 30 })
  expect(result).toMatchObject({
    failed: [],
    stopped: '11번가 센터의 하루 상품 등록 한도에 도달했습니다. 한국 시각 자정이 지나면 이어서 등록합니다.',
  })
  // By the count of its own the store could still send 480. The office's word goes first and
  // brings the allowance down to 0.
  expect([result.registered.length, registration.allowance(storeId)]).toEqual([20, 0])
  expect(log.at(-1)?.message).toContain('2026-03-01T15:00:00.000Z까지 쉼')
  now += MINUTE
  // Midnight in Korea ends the office's refusal, but the 20 sent a minute ago still count: 500
  // less 20 is 480. The own count looks back 24 hours and does not start over with the date.
  expect(registration.allowance(storeId)).toBe(480)
})

test('registers no more than 500 within a day', async () => {
  const { register, registration, completions } = open()
  const fix = { productName: '', detail: {} }
  const before = Array.from({ length: 495 }, (_, index) => ({ prdNo: `${index}`, productId: 'W', fix }))
  // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- only their number matters
  completions.addRegistered(storeId, before as any)
  rmSync(join(folder, 'st11-bulk-fix'), { recursive: true })
  expect(registration.allowance(storeId)).toBe(5)
  await register({ count: 5 })
  expect(registration.allowance(storeId)).toBe(0)
  now += 24 * HOUR
  expect(registration.allowance(storeId)).toBe(500)
})

test('a file that the office can no longer read is a change of the office', async () => {
  // The office has certainly not taken this file, unlike with the general upload error in the
  // table above. So the products may be sent again and nothing waits for confirmation.
  const refused = { error: '엑셀파일을 읽는 도중 문제가 발생하였습니다' }
  setup.office.fail(UPLOAD, { body: refused })
  const { register, completions } = open()
  const result = await register({ count: 45 })
  expect(result.failed.every(({ reason, again }) => reason === refused.error && again)).toBe(true)
  expect(result.stopped).toContain('등록 엑셀 파일을 거절했습니다')
  // An unreadable workbook means that the form has changed, which no later attempt would cure.
  // That is why the whole run stops and the entry is logged as an error.
  expect(log).toMatchObject([{ level: 'error', code: 'CONTRACT_CHANGED', cls: 'drift' }])
  expect(completions.isUnfinished(storeId)).toBe(false)
})

test('a run that may not go on leaves its products alone, and a lost login ends it', async () => {
  const guard = () => {
    throw refusal('자동 채우기가 꺼져 상품 등록을 중단했습니다.')
  }
  // Made by hand because the run rejects and its result is still needed: the products must not be
  // recorded as failed when the guard ends the run.
  const run = fakeRun({ storeId, store, request: { count: 3 }, guard }, backend)
  await expect(open().registration.register(run)).rejects.toThrow('자동 채우기가 꺼져')
  expect([run.result.failed, uploads()]).toEqual([[], []])
  // A 401 at the name check must not pass for a refusal of that name, or each product would be
  // excluded in turn while the login is gone.
  setup.apis.fail('POST /product/hulk/v2/productCleansing/prdNm', { status: 401 })
  await expect(open().register({ count: 3 })).rejects.toMatchObject({ cls: 'auth' })
})

test('products that had no turn are left to a later run', async () => {
  // Refuses a turn only to the job that registers. Other jobs go through to the real center, so
  // the run gets that far in the usual way.
  const center: Pick<St11Center, 'work'> = {
    work: (store, job, task) =>
      job.label === '상품 등록'
        ? Promise.reject(new MarketLaneTimeoutError('st11', job.label, '상품 삭제', 10 * MINUTE))
        : setup.center.products.work(store, job, task),
  }
  const result = await open(undefined, { center }).register({ count: 3 })
  expect([result.failed, result.excluded, result.stopped]).toEqual([[], [], expect.stringContaining('10분')])
})

test('what has to be set up first is told before anything is asked', async () => {
  const { registration, register } = open({ ...DEFAULT_APP_SETTINGS, st11Delivery: {} })
  // `requireSetup` throws at once and asks the office nothing, which the empty list of calls
  // confirms.
  expect(() => registration.requireSetup(store)).toThrow(StoreSetupError)
  expect(setup.office.calls()).toEqual([])
  await expect(register({ count: 1 })).rejects.toThrow(
    '저장된 11번가 출고지·반품지·발송예정일이 없습니다. 스토어 설정에서',
  )
  // The settings are complete here, but the office has no template 9. That can only come out
  // during a run, and it ends in the same kind of error.
  const gone = { [storeId]: { ...st11Delivery[storeId]!, sendCloseTemplateNo: 9 } }
  const later = open({ ...DEFAULT_APP_SETTINGS, st11Delivery: gone })
  await expect(later.register({ count: 1 })).rejects.toThrow(StoreSetupError)
})

test('a release may pause all registrations', () => {
  expect(open().registration.closed()).toBeUndefined()
  // `closed()` hands back the error as a value and does not throw it; undefined means that
  // registering is open.
  expect(open(undefined, { isPaused: true }).registration.closed()).toMatchObject({
    message: expect.stringContaining('상품 등록은 잠시 중단했습니다'),
    cls: 'business',
  })
})

test('orders of the same account have their turn before a file is full', async () => {
  const names = 'POST /product/hulk/v2/productCleansing/prdNm'
  // Not awaited, so that the order job can come in between. The real governor is needed because
  // its `yieldUnit` is what lets the other job in.
  const registration = open(undefined, { governor: setup.governor }).register({ count: 20 })
  await setup.apis.arrived(names)
  await setup.center.orders.work(storeId, { label: '주문 수집', priority: 'order' }, async () => {})
  // Twenty products need twenty name checks. Fewer at this moment prove that the orders were
  // served while the file was still being prepared.
  expect(setup.apis.calls(names).length).toBeLessThan(20)
  expect((await registration).registered).toHaveLength(20)
})

test('what somebody else registers meanwhile is not registered twice', async () => {
  pool = poolOf(2)
  const registration = open().register({ count: 2 })
  await setup.apis.arrived('POST /product/hulk/v2/productCleansing/prdNm')
  const other = { prdNo: 9, prdNm: '', selStatCd: '103', stckQty: 1, selPrc: 0, optYn: 'N' }
  // Added once the first name check has arrived, after the run chose its products. It is noticed
  // only because the run looks for registered codes again before it uploads.
  own.push({ ...other, sellerPrdCd: 'QV_W000000', createDt: '2026/03/01' })
  expect(await registration).toMatchObject({
    registered: [{ productId: 'W000001' }],
    excluded: [{ productId: 'W000000', reason: '이미 11번가에 등록된 상품입니다' }],
  })
  expect(own.map(({ sellerPrdCd }) => sellerPrdCd)).toEqual(['QV_W000000', 'QV_W000001'])
})

test('nothing is registered while the office lists none of the products', async () => {
  const { register } = open()
  pool = poolOf(2)
  await register({ count: 2 })
  // Empties every product search, while the office's count by status still reports products.
  // `requireSt11List` sees the contradiction and rejects, since otherwise both products would look
  // unregistered and be sent again.
  setup.office.fail('GET /product/SellProductAjaxAction.tmall', {
    change: () => '({"DATA_LIST":[],"TOTAL_COUNT":0})',
  })
  await expect(register({ count: 2 })).rejects.toMatchObject({ code: 'PRODUCTS_UNLISTED' })
  expect(own).toHaveLength(2)
})

test('a preview chooses products and changes nothing', async () => {
  pool = [
    ...poolOf(2),
    preparedProduct({ productId: 'W999999', st11: { category: { name: '컵' } } }),
    preparedProduct({ productId: 'W999998', images: [] }),
  ]
  const preview = fakePreview(store, 9, backend)
  // Candidates are returned, whereas the products left out gather on the preview object.
  const { candidates } = await open().registration.preview(preview)
  expect(candidates).toMatchObject([
    { productId: codeOf(0), category: '카테고리 추천 예정', optionKind: 'single', salePrice: 28_300 },
    {},
    { category: '컵', optionKind: 'none' },
  ])
  expect(preview.excluded).toMatchObject([{ productId: 'W999998', reason: '대표이미지가 없습니다' }])
  expect(setup.office.calls(UPLOAD)).toEqual([])
})

test('a store counts as the catalog or the office says', async () => {
  const { filling, register } = open()
  pool = poolOf(3)
  expect(await filling.capacity(storeId)).toEqual({ current: 0 })
  await register({ count: 3 })
  // Forgets the calls of the run, so that the check below sees only what `capacity` asks. The
  // catalog knows the three by now, and the office is not needed.
  setup.office.forgetCalls()
  expect(await filling.capacity(storeId)).toEqual({ current: 3 })
  expect(setup.office.calls()).toEqual([])
})
