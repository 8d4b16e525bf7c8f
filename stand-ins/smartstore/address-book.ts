import { type Call, Refusal, type Site, json } from '../server'
import type { Account } from './accounts'
import { centerSessionOf } from './center-login'
import { places, placesNamed } from '../places'
import { holds, sends } from './demands'
import type { Visitor } from './sessions'

interface Phone {
  countryCode: string
  phoneNo: string
}

interface Address {
  id: number
  accountNo: number
  alias: string
  addressBookType: string
  addressInfo: Record<string, unknown>
  phoneNumber1: Phone
  phoneNumber2: Phone | null
}

const PAGE_SIZE = 20

const addressInfo = ({ road, parcel, zip }: (typeof places)[number]) => ({
  address: road,
  roadNameAddress: road,
  jibunAddress: parcel,
  zipCode: zip,
  newZipCode: zip,
  latitude: '0',
  longitude: '0',
})

function seededBook(accountNo: number): Address[] {
  const address = (index: number, alias: string, addressBookType: string, detailAddress: string): Address => {
    const place = places[(accountNo + index) % places.length] ?? places[0]
    return {
      id: accountNo * 10 + index,
      accountNo,
      alias,
      addressBookType,
      addressInfo: {
        ...addressInfo(place),
        detailAddress,
        fullAddressInfo: `${place.road} ${detailAddress}`,
        roadNameZipCode: place.zip,
        overseas: false,
      },
      phoneNumber1: { countryCode: 'KOR', phoneNo: '0700000100' },
      phoneNumber2: null,
    }
  }
  return [
    address(1, '본사 창고', 'RELEASE', '물류동 1층'),
    address(2, '반품 센터', 'REFUND_OR_EXCHANGE', '물류동 2층 반품실'),
    address(3, '사무실', 'GENERAL', '3층'),
  ]
}

const KINDS: unknown[] = ['RELEASE', 'REFUND_OR_EXCHANGE', 'GENERAL']

function mistakes(address: Partial<Address>, book: readonly Address[]) {
  const { alias, addressBookType, addressInfo: place, phoneNumber1 } = address
  const found: { name: string; message: string }[] = []
  if (!KINDS.includes(addressBookType)) {
    found.push({ name: 'addressBookType', message: '주소 종류를 확인해 주세요.' })
  }
  if (!alias || alias.length < 2 || alias.length > 12)
    found.push({ name: 'alias', message: '주소 이름을 2~12자로 입력해 주세요.' })
  if (book.some((other) => other.alias === alias)) {
    found.push({ name: 'alias', message: '이미 사용 중인 주소 이름입니다.' })
  }
  if (!place?.address || !place.zipCode) found.push({ name: 'addressInfo', message: '주소를 선택해 주세요.' })
  if (!/^\d{9,11}$/.test(phoneNumber1?.phoneNo ?? '')) {
    found.push({ name: 'phoneNumber1', message: '연락처를 확인해 주세요.' })
  }
  return found
}

/** The addresses of each seller account, and the search for new ones. */
export function addressBook(center: Site<Visitor>, accounts: readonly Account[]) {
  const books = new Map(
    accounts.flatMap(({ channels }) =>
      channels.map(({ accountNo }) => [accountNo, seededBook(accountNo)] as const),
    ),
  )
  const bookOf = (call: Pick<Call<Visitor>, 'session'>, accountNo: unknown) => {
    const owns = centerSessionOf(call).account.channels.some(
      (channel) => channel.accountNo === Number(accountNo),
    )
    const book = owns ? books.get(Number(accountNo)) : undefined
    if (!book) throw new Refusal(json({ code: 'FORBIDDEN', message: '권한이 없는 계정입니다.' }, 403))
    return book
  }

  center.on('GET /api/addressbook?_action=getList', (call) => {
    holds(call.query, {
      searchOrderType: 'REG_DATE',
      page: undefined,
      excludeLogisticsCenterYn: 'true',
      excludeOverseaYn: 'true',
    })
    const book = bookOf(call, call.query.accountNo)
    const page = Number(call.query.page ?? 0)
    const totalPages = Math.ceil(book.length / PAGE_SIZE)
    return json({
      content: book.slice(page * PAGE_SIZE, (page + 1) * PAGE_SIZE),
      last: page + 1 >= totalPages,
      totalPages,
    })
  })

  center.on('GET /api/addressbook?_action=saveInit', (call) => {
    bookOf(call, call.query.accountNo)
    return json({
      id: null,
      accountNo: Number(call.query.accountNo),
      alias: null,
      addressBookType: 'GENERAL',
      addressInfo: { overseas: false },
      phoneNumber1: { countryCode: 'KOR', phoneNo: null },
      phoneNumber2: { countryCode: 'KOR', phoneNo: null },
    })
  })

  center.on<Address>('POST /api/addressbook', (call) => {
    sends(call)
    const book = bookOf(call, call.body.accountNo)
    const invalidInputs = mistakes(call.body, book)
    if (invalidInputs.length > 0) {
      return json({ invalidInputs, message: '입력값을 확인해 주세요.', code: 'INVALID_INPUT' }, 400)
    }
    const saved = { ...call.body, id: Math.max(...book.map(({ id }) => id)) + 1 }
    book.push(saved)
    return json(saved)
  })

  center.on('GET /api/search/address/addressWithZipCode', (call) => {
    holds(call.query, { query: undefined, pageNo: undefined, rowsPerPage: undefined, regionCode: undefined })
    centerSessionOf(call)
    const found = placesNamed(call.query.query ?? '')
    const start = (Number(call.query.pageNo ?? 1) - 1) * Number(call.query.rowsPerPage ?? 10)
    return json({
      totalCount: found.length,
      items: found
        .slice(start, start + Number(call.query.rowsPerPage ?? 10))
        .map(({ road, parcel, zip }) => ({ newAddress: road, oldAddress: parcel, roadZipcode: zip })),
    })
  })

  center.on('GET /api/search/address/addressInfo', (call) => {
    holds(call.query, { query: undefined })
    centerSessionOf(call)
    const asked = call.query.query
    return json(places.filter(({ road, parcel }) => road === asked || parcel === asked).map(addressInfo))
  })
}
