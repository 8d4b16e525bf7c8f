import { beforeEach, expect, test } from 'vitest'
import { migrateAppSettings } from '../../../shared/account/app-settings'
import type { AppSettings } from '../../../shared/account/settings-record'
import { parseSt11AddressHtml } from './address-parser'
import { ensureSt11ExcelSendCloseTemplate, parseSendCloseResponse, St11Addresses } from './addresses'
import type { St11CallInit } from './st11-page'

const item = (...parts: string[]) => `<input type=radio name="selItm" value="${parts.join('||')}">`

/** What the office answers, by the end of the address; anything else fails. */
let office: Record<string, unknown>
let created: unknown[]
/** The office makes a template, and its answer does not arrive. */
let isLost: boolean
let opened: unknown[]
let settings: AppSettings
let addresses: St11Addresses

async function call(url: string, init?: St11CallInit): Promise<never> {
  if (init?.body !== undefined) created.push(init.body)
  const key = Object.keys(office).find((part) => url.includes(part))
  if (key === undefined) throw new Error('HTTP 500')
  if (isLost && init?.body !== undefined) {
    office[key] = [{ prdInfoTmpltNo: 513, ...Object(init.body) }]
    throw new Error('시간 초과')
  }
  const answer = init?.body === undefined ? office[key] : { data: 512 }
  // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- the page returns whatever the office sends
  return answer as never
}

beforeEach(() => {
  office = {
    'default-address': { outAddressSequence: 12, inAddressSequence: 99 },
    'addrCD=02': item('11', '서울 중구', '', '창고', 'N') + item('12', '부산 서구', '', '', 'n'),
    'addrCD=03': item('21', '서울 중구', '', '반품', 'N') + item('22', '부산 서구', '', '반품 2', 'y'),
    'send-close': [
      { prdInfoTmpltNo: 7001, prdInfoTmpltNm: '기본', sendCloseClfCd: '01', sendCompletionTerm: 2 },
    ],
    'return-change-cost': { returnDeliveryFee: 2500, changeDeliveryFee: 0 },
  }
  created = []
  isLost = false
  opened = []
  settings = migrateAppSettings({
    st11Delivery: {
      other: { sendAddressSeq: 1, returnAddressSeq: 1, sendCloseTemplateNo: 1, returnFee: 0, exchangeFee: 0 },
    },
  })
  addresses = new St11Addresses({
    // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- the part of a page that this work uses
    center: { work: async (_store, _job, task) => task({ call } as never, undefined as never) },
    openInCenter: async (...place) => void opened.push(place),
    getSettings: () => settings,
    setSettings: (patch) => {
      settings = migrateAppSettings({ ...settings, ...patch })
    },
  })
})

test('reads each address once, whatever it contains', () => {
  const html = [
    item('11', '서울 &amp;quot;중구&amp;quot; &#44608;', '', ' ', 'y', '김하나', '', '010'),
    `<INPUT value='12||부산||||창고||N' NAME=selItm>`,
    item('11', 'again', '', '', 'N'),
    item('0', 'no number', '', '', 'N'),
    item('abc', 'no number', '', '', 'N'),
    item('13', 'too short', '', ''),
    '<input name="selItmOther" value="14||a||b||c||N">',
    '<input name="selItm">',
  ]
  expect(parseSt11AddressHtml(html.join('\n'))).toEqual([
    {
      seq: 11,
      name: '서울 "중구" 김',
      address: '서울 "중구" 김',
      isDefault: true,
      recipient: '김하나',
      tel2: '010',
    },
    { seq: 12, name: '창고', address: '부산', isDefault: false },
  ])
})

test('proposes what the office uses by default, and shows the choice from then on', async () => {
  const proposal = {
    sendAddressSeq: 12,
    returnAddressSeq: 22,
    sendCloseTemplateNo: 7001,
    returnFee: 2500,
    exchangeFee: 0,
  }
  expect((await addresses.st11AddressBookView('s')).selection).toEqual(proposal)
  const chosen = { ...proposal, sendAddressSeq: 11 }
  expect(await addresses.saveSt11DeliverySelection('s', { ...chosen, more: 1 })).toEqual(chosen)
  expect(Object.keys(settings.st11Delivery ?? {})).toEqual(['other', 's'])
  delete office['default-address']
  delete office['return-change-cost']
  expect(await addresses.st11AddressBookView('s')).toMatchObject({
    selection: chosen,
    fees: { returnFee: 3000, exchangeFee: 6000 },
  })
})

test.each(['addrCD=02', 'addrCD=03', 'send-close'])(
  'a list that cannot be read is not empty: %s',
  async (list) => {
    delete office[list]
    await expect(addresses.st11AddressBookView('s')).rejects.toThrow('HTTP 500')
  },
)

test.each([
  [{ sendAddressSeq: 5 }, '선택한 출고지(seq 5)가 11번가 주소록에 없습니다.'],
  [{ returnAddressSeq: 5 }, '선택한 반품지(seq 5)가 11번가 주소록에 없습니다.'],
  [{ sendCloseTemplateNo: 5 }, '선택한 발송예정일 템플릿(번호 5)이 11번가 센터에 없습니다.'],
  [{ returnFee: -1 }, '반품배송비는 0원 이상이어야 합니다.'],
  [{ exchangeFee: 'free' }, '교환배송비는 0원 이상이어야 합니다.'],
])('does not save %j', async (wrong, message) => {
  const { selection } = await addresses.st11AddressBookView('s')
  await expect(addresses.saveSt11DeliverySelection('s', { ...selection, ...wrong })).rejects.toThrow(message)
  expect(Object.keys(settings.st11Delivery ?? {})).toEqual(['other'])
})

test.each([
  [10, 7],
  [1, 3],
  [4.6, 4],
  [undefined, 3],
  [Number.NaN, 3],
])('a template for %s days gets %s', async (days, term) => {
  expect(await addresses.createSt11SendCloseTemplate('s', days)).toBe(512)
  expect(created).toMatchObject([
    { prdInfoTmpltNm: `코벨라 기본 ${term}일`, sendCloseClfCd: '01', sendCompletionTerm: term },
  ])
})

test('a template whose answer was lost is found in the list', async () => {
  isLost = true
  expect(await addresses.createSt11SendCloseTemplate('s', 4)).toBe(513)
  expect(created).toHaveLength(1)
})

test('the number of a new template must be one', () => {
  expect([512, '512', { data: 512 }].map(parseSendCloseResponse)).toEqual([512, 512, 512])
  for (const answer of [{}, '', 0, 1.5, undefined, null]) {
    expect(() => parseSendCloseResponse(answer)).toThrow('생성 번호를 확인하지 못했습니다.')
  }
})

test('products are registered with a template that their file may contain', async () => {
  const template = (prdInfoTmpltNo: number, sendCloseClfCd: string, sendCompletionTerm: number) => ({
    prdInfoTmpltNo,
    prdInfoTmpltNm: '',
    sendCloseClfCd,
    sendCompletionTerm,
  })
  office['send-close'] = [
    template(1, '01', 2),
    template(2, '01', 3),
    template(3, '03', 3),
    template(4, '01', 5),
  ]
  const wanted = await Promise.all([1, 2, 3, 4].map((no) => ensureSt11ExcelSendCloseTemplate({ call }, no)))
  expect(wanted).toEqual([1, 3, 3, 512])
  expect(created).toMatchObject([{ prdInfoTmpltNm: '코벨라 대량등록 5일', sendCloseClfCd: '03' }])
  await expect(ensureSt11ExcelSendCloseTemplate({ call }, 9)).rejects.toMatchObject({ cls: 'business' })
  // Half an answer is no proof that the seller's choice is gone.
  office['send-close'] = {}
  await expect(ensureSt11ExcelSendCloseTemplate({ call }, 1)).rejects.toMatchObject({ cls: 'drift' })
})

test('opens the book of the kind that the seller wants to change', async () => {
  await addresses.openSt11AddressBook('s', 'inbound')
  await addresses.openSt11AddressBook('s', 'anything')
  expect(opened).toMatchObject([
    ['s', { url: expect.stringMatching(/addrCD=03.*undefined$/) }],
    ['s', { url: expect.stringMatching(/addrCD=02.*undefined$/) }],
  ])
})
