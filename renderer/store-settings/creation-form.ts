import type { IpcResult } from '../../shared/bridge-contract'
import { ask } from '../ui/bridge'
import { button, element } from '../ui/elements'
import { field } from '../ui/fields'

interface CreationForm<Data> {
  title: string
  /** Where it is really made. */
  where: string
  /** What is made, for the message of a failure. */
  name: string
  fields: readonly HTMLElement[]
  /** Returns the reason when something is missing. */
  check: () => string | undefined
  send: () => Promise<IpcResult<Data>>
  created: (data: Data) => void
  cancel: () => void
  isCurrent: () => boolean
}

/** Makes something new in a marketplace's center. A refusal keeps what was typed. */
export function creationForm<Data>(options: CreationForm<Data>): HTMLFormElement {
  const form = element('form', undefined, 'creation-form')
  form.noValidate = true
  const problem = element('p', undefined, 'error')
  problem.role = 'alert'
  const cancel = button('취소', options.cancel)
  const save = element('button', '저장', 'filled')
  save.type = 'submit'
  const actions = element('div', undefined, 'button-row')
  actions.append(cancel, save)
  form.append(
    element('h3', options.title),
    ...options.fields,
    element('p', `⚠️ ${options.where}에 실제로 만들어집니다.`, 'caution small-text'),
    problem,
    actions,
  )

  const lock = (isLocked: boolean) => {
    cancel.disabled = save.disabled = isLocked
    save.textContent = isLocked ? '저장 중…' : '저장'
  }
  form.addEventListener('submit', async (event) => {
    event.preventDefault()
    problem.textContent = options.check() ?? ''
    if (problem.textContent !== '' || save.disabled) return
    lock(true)
    const answer = await ask(options.send())
    if (!options.isCurrent()) return
    lock(false)
    if (answer.ok) options.created(answer.data)
    else problem.textContent = `${options.name} 생성 실패: ${answer.error.message}`
  })
  return form
}

export interface FoundAddress {
  zipCode: string
  address: string
}

/** Finds an address by a part of it. `chosen` returns the one that the seller has picked. */
export function addressSearch<Address extends FoundAddress>(
  findAddresses: (keyword: string) => Promise<IpcResult<Address[]>>,
  isCurrent: () => boolean,
) {
  let picked: Address | undefined
  const keyword = element('input')
  keyword.placeholder = '도로명 또는 지번 검색 (예: 테헤란로 142)'
  keyword.ariaLabel = '도로명 또는 지번'
  const start = button('주소 검색', find)
  const line = element('div', undefined, 'search-line')
  line.append(keyword, start)
  const search = element('div', undefined, 'field')
  search.append(element('span', '주소 검색'), line)
  const status = element('p', undefined, 'muted')
  status.role = 'status'
  const results = element('div')
  const shown = element('p', undefined, 'picked-address')
  shown.hidden = true
  const detail = element('input')
  detail.placeholder = '상세 주소 (동/호수 등)'
  keyword.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter' || event.isComposing) return
    event.preventDefault()
    void find()
  })

  async function find() {
    const words = keyword.value.trim()
    if (words === '' || start.disabled) return
    start.disabled = true
    start.textContent = '검색 중…'
    const answer = await ask(findAddresses(words))
    if (!isCurrent()) return
    start.disabled = false
    start.textContent = '주소 검색'
    if (answer.ok) showResults(answer.data)
    else status.textContent = `검색 실패: ${answer.error.message}`
  }

  function showResults(found: readonly Address[]) {
    results.replaceChildren()
    status.textContent =
      found.length === 0
        ? '검색 결과가 없습니다. 다른 이름으로 검색해 보세요.'
        : `검색 결과 ${found.length}건 — 목록에서 고르세요`
    if (found.length === 0) return
    const list = element('select')
    list.ariaLabel = '주소 검색 결과'
    list.append(
      new Option('— 주소를 선택하세요 —', ''),
      ...found.map(({ zipCode, address }, index) => new Option(`[${zipCode}] ${address}`, String(index))),
    )
    list.addEventListener('change', () => {
      const one = list.value === '' ? undefined : found[Number(list.value)]
      if (one) pick(one)
    })
    results.append(list)
  }

  function pick(one: Address) {
    picked = one
    shown.hidden = false
    shown.replaceChildren(
      element('span', '선택한 주소', 'muted'),
      element('strong', one.address),
      element('span', one.zipCode, 'muted'),
    )
  }

  return {
    elements: [search, status, results, shown, field('상세 주소', detail)],
    chosen: () => picked,
    detail: () => detail.value.trim(),
  }
}
