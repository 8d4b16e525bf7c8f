import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import { migrateAppSettings } from '../../../shared/account/app-settings'
import type { DiagLogInput } from '../../../shared/diagnostics/log-record'
import { places } from '../../../stand-ins/places'
import { stores } from '../../../stand-ins/seed'
import { centerSetup } from '../../../tools/testing/center-setup'
import { recordedLog } from '../../diagnostics/recorded-log'
import { NaverAddresses, loadClaimAddressSelection } from './addresses'
import type { CenterRequest } from './center-page'

const [living, camping] = stores
const LIST = 'GET /api/addressbook?_action=getList'
const CREATE = 'POST /api/addressbook'
const form = {
  addressBookType: 'RELEASE',
  alias: '새 창고',
  address: places[0].road,
  detailAddress: '2층',
  phone1: '070-0000-0100',
}
let setup: Awaited<ReturnType<typeof centerSetup>>
let settings = migrateAppSettings()
let addresses: NaverAddresses
let waits: number[]
let log: DiagLogInput[]

beforeAll(async () => {
  setup = await centerSetup()
  addresses = new NaverAddresses({
    clock: { sleep: async (milliseconds) => void waits.push(milliseconds) },
    withCenterSession: setup.withCenterSession,
    getSettings: () => settings,
    setSettings: (patch) => {
      settings = migrateAppSettings({ ...settings, ...patch })
    },
  })
})
afterAll(() => setup.close())
beforeEach(() => {
  waits = []
  settings = migrateAppSettings({ naverAddresses: { other: { returnAddressId: 1 } } })
  log = recordedLog()
})
afterEach(() => {
  setup.center.clearFailures()
  setup.center.forgetCalls()
})

const logged = () => log.filter(({ operation }) => operation === 'addresses').map(({ message }) => message)

test('each store of an account has its own book and its own choice', async () => {
  const books = await Promise.all(
    [living, camping].map(({ storeId }) => addresses.naverAddressBookView(storeId)),
  )
  const [book, other] = books.map(({ releaseAddresses }) => releaseAddresses.map(({ id }) => id))
  expect(book).toHaveLength(1)
  expect(book).not.toEqual(other)

  const chosen = { releaseAddressId: book?.[0] }
  expect(addresses.saveNaverAddressSelection(living.storeId, { ...chosen, more: 1 })).toEqual(chosen)
  expect((await addresses.naverAddressBookView(living.storeId)).selection).toEqual(chosen)
  expect(addresses.saveNaverAddressSelection(living.storeId, {})).toEqual({})
  expect(settings.naverAddresses).toEqual({ other: { returnAddressId: 1 } })
})

test('a new address is found by the search, created once and chosen, though the list shows it late', async () => {
  expect((await addresses.searchNaverAddress(living.storeId, ' ')).items).toEqual([])
  expect(setup.center.calls()).toEqual([])
  const { items } = await addresses.searchNaverAddress(living.storeId, ` ${places[0].road} `)
  expect(items).toEqual([
    { newAddress: places[0].road, oldAddress: places[0].parcel, zipCode: places[0].zip },
  ])

  addresses.saveNaverAddressSelection(living.storeId, { returnAddressId: 5 })
  const late = (page: { content: { alias: string }[] }) => {
    page.content = page.content.filter(({ alias }) => alias !== form.alias)
  }
  setup.center.fail(LIST, { change: late, times: 3 })
  const created = await addresses.createNaverAddressBook(living.storeId, form)
  expect(waits).toEqual([1000, 2500])
  expect(setup.center.calls(CREATE)).toHaveLength(1)
  expect(settings.naverAddresses?.[living.storeId]).toEqual({
    releaseAddressId: created.id,
    returnAddressId: 5,
  })
  const { releaseAddresses } = await addresses.naverAddressBookView(living.storeId)
  expect(releaseAddresses.at(-1)).toMatchObject({ id: created.id, alias: form.alias })
})

test('an address whose answer was lost is found in the list, and chosen', async () => {
  setup.center.fail(CREATE, { ending: 'dropped', carriedOut: true })
  const { id } = await addresses.createNaverAddressBook(living.storeId, { ...form, alias: '두 번째 창고' })
  expect(settings.naverAddresses?.[living.storeId]?.releaseAddressId).toBe(id)
  setup.center.clearFailures()
  setup.center.fail(CREATE, { ending: 'dropped' })
  const lost = addresses.createNaverAddressBook(living.storeId, { ...form, alias: '세 번째 창고' })
  await expect(lost).rejects.toThrow('연결')
  expect(settings.naverAddresses?.[living.storeId]?.releaseAddressId).toBe(id)
})

test.each([
  {
    fails: () =>
      setup.center.fail(CREATE, { status: 400, body: { invalidInputs: [{ name: 'alias' }], code: 'X' } }),
    message: 'HTTP 400',
    told: ['주소록 추가 실패: HTTP 400 alias, X'],
  },
  {
    // The center says that it was saved, and it never appears.
    fails: () => setup.center.fail(CREATE, { body: { saved: true } }),
    message: '목록에서 새 주소를 찾지 못했습니다',
    told: ['주소록 POST 후 새 항목 0개 (종류: 없음), 응답 키: saved', expect.stringContaining('추가 실패')],
  },
  {
    // Whoever reads that it has failed adds it once more.
    alias: '반쯤 된 곳',
    fails: () => setup.center.fail(LIST, { status: 500, skip: 1 }),
    message: '이미 추가됐는지 확인하세요',
    told: [expect.stringContaining('새 항목 0개'), expect.stringContaining('추가 실패')],
  },
  {
    fails: () =>
      setup.center.fail(LIST, {
        change: ({ content }) => {
          for (const address of content)
            if (address.alias === '엉뚱한 곳') address.addressBookType = 'GENERAL'
        },
      }),
    message: "종류가 'GENERAL'로 저장돼",
    told: [expect.stringContaining('새 항목 1개 (종류: GENERAL)'), expect.stringContaining('추가 실패')],
  },
])(
  'an address that is not there for certain is not chosen: $message',
  async ({ fails, alias = '엉뚱한 곳', message, told }) => {
    fails()
    const creation = addresses.createNaverAddressBook(living.storeId, { ...form, alias })
    await expect(creation).rejects.toThrow(message)
    expect(logged()).toEqual(told)
    expect(settings.naverAddresses).toEqual({ other: { returnAddressId: 1 } })
  },
)

test('a long book is read to its end, and each address counts once', async () => {
  const asked: string[] = []
  const entry = (id: number, alias: string) => ({ id, alias, addressBookType: 'RELEASE', addressInfo: {} })
  const pages = [
    { content: [entry(1, '옛 이름'), entry(2, '둘')], last: false, totalPages: 1 },
    { content: [entry(1, '새 이름')], totalPages: 3 },
    { content: [entry(3, '셋')], totalPages: 3 },
  ]
  const request: CenterRequest = async (url) => {
    asked.push(url)
    return pages[asked.length - 1]
  }
  const claim = await loadClaimAddressSelection(request, 's', 7, { releaseAddressId: 1 })
  expect(claim?.shippingAddress?.alias).toBe('새 이름')
  expect(asked).toHaveLength(3)

  const refused: CenterRequest = () => Promise.reject(new Error('no'))
  const numbers = { shippingAddressId: 1 }
  expect(await loadClaimAddressSelection(refused, 's', undefined, { releaseAddressId: 1 })).toEqual(numbers)
  expect(logged()).toEqual([])
  expect(await loadClaimAddressSelection(refused, 's', 7, { releaseAddressId: 1 })).toEqual(numbers)
  expect(logged()).toHaveLength(1)
})
