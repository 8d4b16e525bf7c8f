import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import type { AppSettings } from '../../../shared/account/settings-record'
import { DEFAULT_APP_SETTINGS } from '../../../shared/account/app-settings'
import { tossSetup, tossStores } from '../../../tools/testing/toss-setup'
import { recordedLog } from '../../diagnostics/recorded-log'
import { TossTemplates } from './toss-templates'

const [{ storeId, toss: shop }] = tossStores
const DELIVERIES = '/api-public/v1/shopping-internal/delivery-templates'
const RETURNS = '/api-public/v1/shopping-internal/exchange-refund-templates'
const clock = { sleep: async () => {} }
let setup: Awaited<ReturnType<typeof tossSetup>>
let settings: AppSettings
let templates: TossTemplates

beforeAll(async () => {
  setup = await tossSetup()
})
afterAll(() => setup.close())
beforeEach(() => {
  setup.api.clearFailures()
  setup.api.forgetCalls()
  settings = { ...DEFAULT_APP_SETTINGS, tossTemplates: { other: { deliveryTemplateId: 1 } } }
  templates = new TossTemplates({
    clock,
    center: setup.access,
    getSettings: () => settings,
    setSettings: (patch) => Object.assign(settings, patch),
  })
})

const center = () => setup.templates.of(shop.merchantId)
const forProducts = () =>
  setup.access.products.work(storeId, { label: '상품 등록', priority: 'product' }, (page) =>
    templates.forProducts(page, storeId),
  )
const choose = (deliveryTemplateId: number, exchangeRefundTemplateId = center().returns[0]!.id) =>
  templates.saveTossTemplates(storeId, { deliveryTemplateId, exchangeRefundTemplateId })

test('the seller sees the templates with what is missing in them', async () => {
  setup.api.fail('GET /api-public/v1/shopping-internal/delivery-companies', { status: 500, times: 1 })
  const { delivery, returns } = await templates.tossTemplates(storeId)
  expect(delivery).toMatchObject([
    { name: '기본 배송', isMain: true, problems: [], preparationDays: 2 },
    { problems: ['택배사 없음', '출고 준비일 없음', '배송 불가 지역 설정 없음'] },
  ])
  // The place stands on the last page.
  expect(returns).toMatchObject([{ locationAddress: expect.stringContaining('45호'), problems: [] }])
  const { existingReturnLocations, deliveryCompanies } = await templates.tossTemplateFormOptions(storeId)
  expect(existingReturnLocations).toHaveLength(44)
  expect(deliveryCompanies.map(({ name }) => name)).not.toContain('직접 배송')
})

test('products get what the chosen templates say', async () => {
  const [good, bad] = center().deliveries
  expect(() => templates.requireChoice(storeId)).toThrow('이 PC에 저장된 토스 배송·반품 양식이 없습니다.')
  choose(good!.id)
  templates.requireChoice(storeId)
  expect(await forProducts()).toMatchObject({
    delivery: {
      preparationDays: 2,
      deliveryCompanyId: 1,
      deliveryBlockedRegionPolicyId: 72,
      jejuDeliveryFee: 4000,
    },
    returnPolicy: { exchangeRefundLocationId: center().locations.at(-1)!.id },
  })
  choose(bad!.id)
  await expect(forProducts()).rejects.toThrow('토스 배송비 양식 "작성 중": 택배사 없음, ')
  choose(5)
  await expect(forProducts()).rejects.toMatchObject({
    reason: '선택한 토스 배송비 양식(#5)을 센터에서 찾지 못했습니다.',
    message: expect.stringContaining('스토어 설정의 토스 배송·반품 양식에서 확인하세요.'),
  })
})

test('a choice belongs to one store', () => {
  expect(() => templates.saveTossTemplates(storeId, { deliveryTemplateId: 0 })).toThrow(
    '유효한 배송비 양식을',
  )
  choose(7, 8)
  expect(settings.tossTemplates).toEqual({
    other: { deliveryTemplateId: 1 },
    [storeId]: { deliveryTemplateId: 7, exchangeRefundTemplateId: 8 },
  })
  expect(templates.saveTossTemplates(storeId, undefined)).toEqual({})
})

test('a new template is used at once', async () => {
  choose(7, 8)
  // The list leaves out the others for a moment.
  const change = (answer: any) => ({ ...answer, success: { ...answer.success, items: [] } })
  setup.api.fail(`GET ${DELIVERIES}`, { times: 1, change })
  const made = await templates.createTossDeliveryTemplate(storeId, {
    deliveryCompanyId: 2,
    deliveryFee: 3000,
    blockedRegionPolicyId: 71,
    islandsMountainsDeliveryFee: 0,
  })
  const template = center().deliveries.at(-1)!
  expect(template).toMatchObject({ templateName: '코벨라 기본', deliveryFee: 0, isRegionFeeEnabled: false })
  expect(template).not.toHaveProperty('jejuDeliveryFee')
  expect(made).toEqual({ deliveryTemplateId: template.id })
  expect(settings.tossTemplates?.[storeId]).toEqual({ ...made, exchangeRefundTemplateId: 8 })
})

test('a template whose answer was lost is found in the list, and used', async () => {
  const create = () => templates.createTossDeliveryTemplate(storeId, { deliveryCompanyId: 2 })
  setup.api.fail(`POST ${DELIVERIES}`, { ending: 'dropped', carriedOut: true, times: 1 })
  const made = await create()
  expect(made).toEqual({ deliveryTemplateId: center().deliveries.at(-1)!.id })
  expect(settings.tossTemplates?.[storeId]).toEqual(made)
  setup.api.fail(`POST ${DELIVERIES}`, { ending: 'dropped' })
  await expect(create()).rejects.toThrow('연결')
  expect(settings.tossTemplates?.[storeId]).toEqual(made)
})

const address = { zipCode: '99001', address: '가온특별시 나래구 다솜로 12', detailAddress: ' 3층 ' }

test('goods can be returned to a new place, found by its address', async () => {
  expect(await templates.searchTossAddress(storeId, ' 다솜로 ')).toEqual([
    { zipcode: address.zipCode, address: address.address },
  ])
  const made = await templates.createTossReturnTemplate(storeId, { returnLocation: address })
  expect(center().locations[0]).toMatchObject({
    id: made.returnLocationId,
    address: `${address.address} 3층`,
  })
  expect(center().returns.at(-1)).toMatchObject({
    id: made.exchangeRefundTemplateId,
    groupDeliveryLocationId: made.returnLocationId,
    refundOneWayDeliveryFee: 3500,
  })
})

test('trying again after a failure makes no second place for returned goods', async () => {
  const { locations } = center()
  const before = locations.length
  const create = () => templates.createTossReturnTemplate(storeId, { returnLocation: address })
  setup.api.fail(`POST ${RETURNS}`, { status: 500, times: 1 })
  await expect(create()).rejects.toThrow('이미 생성된 항목: 반품지')
  const { returnLocationId } = await create()
  expect(locations[0]?.id).toBe(returnLocationId)
  expect(locations).toHaveLength(before + 1)
})

test.each([
  ['is refused', `POST ${RETURNS}`, { status: 400 }, /^HTTP 400 \(이미 생성된 항목: 반품지 #\d+\)$/],
  [
    'does not appear',
    `GET ${RETURNS}`,
    { body: { resultType: 'SUCCESS', success: { items: [] } } },
    /^교환반품 양식 생성 후 목록에서 확인하지 못했습니다\. \(이미 생성된 반품지 #\d+\)$/,
  ],
])('the seller learns what stays in the center when a template %s', async (_, route, failure, message) => {
  const log = recordedLog()
  setup.api.fail(route, failure)
  await expect(templates.createTossReturnTemplate(storeId, { returnLocation: address })).rejects.toThrow(
    message,
  )
  expect(log.map(({ code }) => code)).toEqual(['TOSS_LOCATION_CREATED', 'TOSS_TEMPLATE_CREATE_FAILED'])
})

test.each([
  [undefined, '입력값이'],
  [{ deliveryCompanyId: 1, name: ' ' }, '양식 이름을'],
  [{}, '택배사를'],
  [{ deliveryCompanyId: 1, preparationDays: 8 }, '출고 준비일은'],
  [{ deliveryCompanyId: 1, deliveryFeeType: 'PAID' }, '유료 배송비는'],
  [{ deliveryCompanyId: 1, jejuDeliveryFee: 1.5 }, '제주 추가 배송비는'],
])('a delivery as %j is refused before anything is sent', async (input, message) => {
  await expect(templates.createTossDeliveryTemplate(storeId, input)).rejects.toThrow(message)
  expect(setup.api.calls(`POST ${DELIVERIES}`)).toEqual([])
})

test.each([
  [{}, '반품지 정보가'],
  [{ returnLocation: { existingId: undefined, ...address } }, '기존 반품지 ID가'],
  [{ returnLocation: { ...address, zipCode: '' } }, '우편번호와'],
  [{ returnLocation: { ...address, detailAddress: ' ' } }, '상세 주소를'],
  [{ returnLocation: address, exchangeFee: -1 }, '교환 배송비는'],
])('a return as %j is refused before anything is sent', async (input, message) => {
  await expect(templates.createTossReturnTemplate(storeId, input)).rejects.toThrow(message)
  expect(setup.api.calls(`POST ${RETURNS}`)).toEqual([])
})

test('a list of places that never ends is given up', async () => {
  setup.templates.repeatsCursor = true
  await expect(templates.tossTemplates(storeId)).rejects.toThrow('토스 반품지 다음 페이지가 반복되었습니다.')
})
