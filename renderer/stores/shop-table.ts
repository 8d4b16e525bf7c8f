import { element } from '../ui/elements'
import type { AddMarket, Shop, ShopAccount } from './add-markets'

export interface ShopRow {
  slotKey: string
  shop: Shop
  check: HTMLInputElement
  title: HTMLInputElement
  result: HTMLElement
  /** The first value of the name field: any other one counts as an edit. */
  original: string
}

const isOurs = ({ registeredStoreId, registeredManagedBy }: Shop) =>
  Boolean(registeredStoreId) && registeredManagedBy === 'app'

/** The shops that may be added, with what the seller ticked and typed. */
export class ShopTable {
  #rows = new Map<string, ShopRow>()

  constructor(
    private readonly market: AddMarket,
    private readonly onEdit: () => void,
  ) {}

  get selected(): ShopRow[] {
    return [...this.#rows.values()].filter(({ check }) => check.checked && !check.disabled)
  }

  get isEdited(): boolean {
    return [...this.#rows.values()].some(({ title, original }) => title.value !== original)
  }

  /**
   * Starts a new list and returns the function that adds an account. Where accounts are listed again, shops keep their
   * ticks and names.
   */
  start(): (account: ShopAccount) => HTMLTableElement {
    const before = this.market.listAccounts ? this.#rows : new Map<string, ShopRow>()
    this.#rows = new Map()
    return ({ slotKey, shops, heading }) => {
      const table = element('table', undefined, 'shop-table')
      table.ariaLabel = heading
      const body = element('tbody')
      for (const shop of shops) {
        const key = JSON.stringify([slotKey, shop.key])
        const row = this.#drawRow(slotKey, shop, before.get(key))
        this.#rows.set(key, row)
        const line = element('tr')
        const details = shop.details.map((text) => cell(text, 'muted digits'))
        line.append(cell(row.check), cell(row.title), ...details, row.result)
        body.append(line)
      }
      table.append(this.#drawHead(), body)
      return table
    }
  }

  lock(locked: boolean) {
    for (const { check, title, shop } of this.#rows.values())
      check.disabled = title.disabled = locked || isOurs(shop)
  }

  #drawHead() {
    const head = element('thead')
    const line = element('tr')
    for (const text of ['선택', `${this.market.shop} 이름`, ...this.market.columns, '상태']) {
      const made = element('th', text)
      made.scope = 'col'
      line.append(made)
    }
    head.append(line)
    return head
  }

  #drawRow(slotKey: string, shop: Shop, before?: ShopRow): ShopRow {
    const ours = isOurs(shop)
    const check = element('input')
    check.type = 'checkbox'
    check.ariaLabel = `${shop.name || '스토어'} 선택`
    check.checked = !ours && (before?.check.checked ?? this.market.single === true)
    const title = element('input')
    title.ariaLabel = title.placeholder = `추가할 ${this.market.shop} 이름`
    // A store of the web edition keeps its name.
    title.value = before?.title.value ?? (shop.registeredTitle || shop.name)
    check.disabled = title.disabled = ours
    check.addEventListener('change', this.onEdit)
    title.addEventListener('input', this.onEdit)
    const state = ours
      ? '이미 추가됨'
      : shop.registeredStoreId
        ? '추가 가능 · 기존 설정을 불러옵니다'
        : '추가 가능'
    const result = cell(state, 'result')
    return { slotKey, shop, check, title, result, original: before?.original ?? title.value }
  }
}

function cell(content: string | HTMLElement, className?: string) {
  const made = element('td', undefined, className)
  made.append(content)
  return made
}
