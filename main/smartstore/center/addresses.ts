import type {
  AppSettings,
  AppSettingsPatch,
  NaverAddressesSetting,
} from '../../../shared/account/settings-record'
import { isRecord, recordOf } from '../../../shared/base/checks'
import { entryOf } from '../../../shared/stores/per-store'
import type {
  CreatedNaverAddress,
  NaverAddressBookView,
  NaverAddressInput,
  NaverAddressSearchResult,
} from '../../../shared/smartstore/address-book'
import {
  buildNaverAddressBookView,
  type ClaimAddressSelection,
  chosenNaverAddresses,
  claimAddressSelection,
  foundAddresses,
  type NaverAddressEntry,
  naverAddressBookBody,
  naverAddressInfoBody,
  toEntry,
  validateNaverAddressInput,
} from '../../../shared/smartstore/address-rules'
import { firstText, recordsIn } from '../../../shared/smartstore/center-values'
import type { Clock } from '../../base/clock'
import { classifyFollowUp } from '../../diagnostics/classify'
import { diag } from '../../diagnostics/diag'
import { failedChange } from '../../market/failed-change'
import { type CenterRequest, CenterRequestError } from './center-page'
import type { WithCenterSession } from './center-session'

interface NaverAddressesDeps {
  clock: Pick<Clock, 'sleep'>
  withCenterSession: WithCenterSession
  getSettings: () => AppSettings
  setSettings: (patch: AppSettingsPatch) => unknown
}

/** Appended to messages about a missing address. */
export const NAVER_ADDRESS_GUIDANCE_SUFFIX = '스토어 설정의 스마트스토어 출고지·반품지에서 확인하세요.'

const MAX_PAGES = 50

/** The list contains a new address only after a moment. These are the waits before each look. */
const LOOKS_MS = [0, 1000, 2500]

/**
 * The seller's address book in the center, and which of its addresses each store uses for shipping and returns. The
 * book is read again each time; only the choice is saved here.
 */
export class NaverAddresses {
  constructor(private readonly deps: NaverAddressesDeps) {}

  readonly naverAddressBookView = async (storeId: string): Promise<NaverAddressBookView> => {
    const entries = await this.#withNaverCenter(storeId, listNaverAddressEntries)
    return buildNaverAddressBookView(entries, this.#choice(storeId))
  }

  /** Throws an error with a message for the seller when the choice is invalid. */
  readonly saveNaverAddressSelection = (storeId: string, selection: unknown): NaverAddressesSetting => {
    const chosen = chosenNaverAddresses(selection)
    this.#choose(storeId, chosen)
    return chosen
  }

  readonly searchNaverAddress = async (
    storeId: string,
    keyword: string,
  ): Promise<NaverAddressSearchResult> => {
    const query = keyword.trim()
    if (query === '') return { totalCount: 0, items: [] }
    const search = new URLSearchParams({ query, pageNo: '1', rowsPerPage: '10', regionCode: '' })
    return this.#withNaverCenter(storeId, async (request) =>
      foundAddresses(await request(`/api/search/address/addressWithZipCode?${search}`)),
    )
  }

  /** Adds an address to the seller's book and makes it the store's choice of its kind. */
  readonly createNaverAddressBook = async (storeId: string, form: unknown): Promise<CreatedNaverAddress> => {
    const input = validateNaverAddressInput(form)
    return this.#withNaverCenter(storeId, async (request, accountNo) => {
      try {
        const { id } = await this.#create(storeId, input, request, accountNo)
        const { addressBookType } = input
        const kind = addressBookType === 'RELEASE' ? 'releaseAddressId' : 'returnAddressId'
        this.#choose(storeId, { ...this.#choice(storeId), [kind]: id })
        return { id, addressBookType }
      } catch (error) {
        logFailure('ADDRESS_CREATE_FAILED', '주소록 추가 실패', storeId, error)
        throw error
      }
    })
  }

  async #create(storeId: string, input: NaverAddressInput, request: CenterRequest, accountNo: unknown) {
    const place = await placeOf(request, input)
    const account = new URLSearchParams({ _action: 'saveInit', accountNo: String(accountNo) })
    const empty = await request(`/api/addressbook?${account}`)
    const known = new Set((await listNaverAddressRaw(request, accountNo)).map(({ id }) => id))
    const body = naverAddressBookBody(empty, accountNo, input, place)
    let lost: unknown
    const answer = await request('/api/addressbook', 'POST', body).catch((error: unknown) => {
      // After any other failure the address may have been added.
      if (failedChange(error) !== 'unclear') throw error
      lost = error
    })

    // Only the list shows whether the address was really added, and as which kind.
    const { id: told } = recordOf(answer)
    let added: Record<string, unknown>[] = []
    for (const wait of LOOKS_MS) {
      if (wait > 0) await this.deps.clock.sleep(wait)
      // A look that fails must not read as if nothing had been added.
      const listed = await listNaverAddressRaw(request, accountNo).catch(() => [])
      added = listed.filter(({ id }) => !known.has(id) || id === told)
      if (added.length > 0) break
    }
    const found =
      added.find(({ id }) => id === told) ?? added.find(({ alias }) => alias === input.alias) ?? added[0]
    if (found === undefined && lost !== undefined) throw lost
    const entry = toEntry(found)
    if (entry?.type !== input.addressBookType) {
      logUnconfirmed(storeId, added, answer)
      throw new Error(found === undefined ? NOT_FOUND : otherKind(found.addressBookType))
    }
    diag.log({
      ...LOG,
      level: 'info',
      code: 'ADDRESS_CREATED',
      storeId,
      message: `주소록 생성 완료 (#${entry.id}, ${entry.type})`,
    })
    return entry
  }

  #choice(storeId: string): NaverAddressesSetting | undefined {
    return entryOf(this.deps.getSettings().naverAddresses, storeId)
  }

  /** Without a wait between reading and writing, so that no other store's choice is lost. */
  #choose(storeId: string, chosen: NaverAddressesSetting) {
    const { naverAddresses } = this.deps.getSettings()
    // Saving the settings removes an empty choice.
    this.deps.setSettings({ naverAddresses: { ...naverAddresses, [storeId]: chosen } })
  }

  #withNaverCenter<Result>(
    storeId: string,
    work: (request: CenterRequest, accountNo: unknown) => Promise<Result>,
  ): Promise<Result> {
    return this.deps.withCenterSession(storeId, ({ accountId, run }) =>
      run(async ({ request }) => work(request, await accountNoOf(request, accountId))),
    )
  }
}

/**
 * Returns the store's chosen addresses in the form that its products need, or undefined without a choice. Uses the
 * caller's page. When the address book can't be read, only the addresses' numbers are returned.
 */
export async function loadClaimAddressSelection(
  request: CenterRequest,
  storeId: string,
  accountNo?: unknown,
  selection?: NaverAddressesSetting,
): Promise<ClaimAddressSelection | undefined> {
  if (claimAddressSelection(selection) === undefined) return undefined
  let entries: NaverAddressEntry[] = []
  try {
    if (accountNo) entries = await listNaverAddressEntries(request, accountNo)
  } catch (error) {
    logFailure('ADDRESS_LIST_FAILED', '등록 보강용 주소록을 읽지 못해 번호만 반영합니다', storeId, error)
  }
  return claimAddressSelection(selection, entries)
}

/** The center's number for the seller's address book. */
export async function accountNoOf(request: CenterRequest, accountId: string): Promise<unknown> {
  const channels = recordsIn(await request('/api/login/channels'))
  const accountNo = channels.find((channel) => channel.accountId === accountId)?.accountNo
  if (!accountNo) throw new Error('센터 계정번호를 확인하지 못했습니다.')
  return accountNo
}

async function listNaverAddressEntries(request: CenterRequest, accountNo: unknown) {
  const addresses = await listNaverAddressRaw(request, accountNo)
  return addresses
    .map(toEntry)
    .filter((entry) => entry !== undefined)
    .filter(({ overseas }) => !overseas)
}

/** Returns all records, in the order in which they were added. */
async function listNaverAddressRaw(request: CenterRequest, accountNo: unknown) {
  const found = new Map<number, Record<string, unknown>>()
  for (let page = 0; page < MAX_PAGES; page++) {
    const query = new URLSearchParams({
      _action: 'getList',
      accountNo: String(accountNo),
      searchOrderType: 'REG_DATE',
      page: String(page),
      excludeLogisticsCenterYn: 'true',
      excludeOverseaYn: 'true',
    })
    const answer = await request(`/api/addressbook?${query}`)
    const { content, last, totalPages } = recordOf(answer)
    const records = recordsIn(Array.isArray(answer) ? answer : content)
    for (const record of records) if (typeof record.id === 'number') found.set(record.id, record)
    if (Array.isArray(answer) || records.length === 0) break
    if (last ?? page + 1 >= Number(totalPages ?? 1)) break
  }
  return [...found.values()]
}

/** Finds the address in the center's own search, because a new entry needs its coordinates. */
async function placeOf(request: CenterRequest, input: NaverAddressInput) {
  const query = new URLSearchParams({ query: input.address })
  const [place] = recordsIn(await request(`/api/search/address/addressInfo?${query}`))
  if (!place?.address) {
    throw new Error('선택한 주소의 좌표·우편번호를 센터에서 찾지 못했습니다. 다른 주소를 선택하세요.')
  }
  return naverAddressInfoBody(place, input)
}

const LOG = { area: 'smartstore', operation: 'addresses' } as const

const NOT_FOUND =
  '주소록 추가 요청은 성공했지만 목록에서 새 주소를 찾지 못했습니다. 다시 저장하기 전에 스마트스토어센터 주소록에 이미 추가됐는지 확인하세요(중복 방지).'

const otherKind = (kind: unknown) =>
  `주소록은 추가됐지만 종류가 '${firstText(kind) ?? '알 수 없음'}'로 저장돼 출고지·반품지 목록에 보이지 않습니다. 스마트스토어센터 주소록에서 종류를 확인하세요.`

/** Logs only kinds and names of fields, never an address. */
function logUnconfirmed(storeId: string, added: readonly Record<string, unknown>[], answer: unknown) {
  const kinds = added.map(({ addressBookType }) => firstText(addressBookType) ?? '?').join(',') || '없음'
  const keys = isRecord(answer) ? Object.keys(answer).join(',') || '없음' : typeof answer
  diag.log({
    ...LOG,
    level: 'warn',
    code: 'ADDRESS_CREATE_UNCONFIRMED',
    storeId,
    message: `주소록 POST 후 새 항목 ${added.length}개 (종류: ${kinds}), 응답 키: ${keys}`,
  })
}

function logFailure(code: string, what: string, storeId: string, error: unknown) {
  const message = `${what}: ${failureText(error)}`
  diag.log({ ...LOG, level: 'warn', code, storeId, message, cls: classifyFollowUp(error) })
}

/** The error's text and the reasons that the center gave. */
function failureText(error: unknown): string {
  if (!(error instanceof Error)) return String(error)
  if (!(error instanceof CenterRequestError)) return error.message
  const { invalidInputs, message, code } = recordOf(error.response)
  const reasons = [...recordsIn(invalidInputs).map((input) => input.message || input.name), message, code]
  const told = reasons.filter((reason) => typeof reason === 'string' && reason.trim() !== '')
  return [error.message, [...new Set(told)].join(', ')].join(' ').trim()
}
