import { namesOf } from '../../shared/market/marketplace'
import { briefProgress, storeWaitLabel } from '../../shared/orders/collect-progress-texts'
import type { OrdersSnapshot, StoreCollection } from '../../shared/orders/snapshot'
import type { ProductStatusCounts } from '../../shared/products/keeping/counts'
import { PRODUCT_STATUS_LABELS } from '../../shared/products/center/product-status'
import type { StoreListRow } from '../../shared/stores/store-record'
import { button, element } from '../ui/elements'
import { figure, orderDate } from '../ui/formats'
import { guideLink } from '../ui/guide-link'
import { chosenInView, repaint, tag } from '../ui/repaint'

interface OverviewParts {
  collect: () => void
  /** The store that the page works on. */
  selected: () => string | undefined
  select: (storeId: string) => void
}

/** These statuses get a column only where a store has such products. */
const further = [
  ['wait', PRODUCT_STATUS_LABELS.WAIT],
  ['unadmission', PRODUCT_STATUS_LABELS.UNADMISSION],
  ['rejection', PRODUCT_STATUS_LABELS.REJECTION],
  ['suspension', PRODUCT_STATUS_LABELS.SUSPENSION],
  ['close', PRODUCT_STATUS_LABELS.CLOSE],
  ['prohibition', PRODUCT_STATUS_LABELS.PROHIBITION],
] as const satisfies readonly (readonly [keyof ProductStatusCounts, string])[]

/** How many products every store has, by status. A press on a row chooses the store to work on. */
export function productsOverview({ collect, selected, select }: OverviewParts) {
  const section = element('section', undefined, 'products-overview')
  const age = element('span', undefined, 'muted')
  const refresh = button('↻', collect)
  refresh.className = 'quiet refresh'
  refresh.title = '지금 전체 수집 — 주문을 다시 수집합니다(상품 수는 6시간마다 갱신)'
  refresh.ariaLabel = '지금 수집'
  const heading = element('header', undefined, 'page-head')
  heading.append(element('h2', '상품 현황'), age, refresh, guideLink('product-register'))
  const area = element('div', undefined, 'scroll')
  section.append(heading, area)
  const revealChosen = chosenInView(area, '[aria-current]')

  area.addEventListener('keydown', (event) => {
    const rows = [...area.querySelectorAll<HTMLElement>('tbody tr')]
    const from = rows.findIndex((row) => row === event.target)
    if (from < 0) return
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
    if (step !== undefined) rows.at((from + step) % rows.length)?.focus()
    else if (event.key === 'Enter' || event.key === ' ') rows[from]?.click()
    else return
    event.preventDefault()
  })

  function show(stores: readonly StoreListRow[], snapshot?: OrdersSnapshot) {
    const running = snapshot?.running === true
    const collections = new Map(snapshot?.stores.map((one) => [one.storeId, one]))
    const times = stores.flatMap(({ storeId }) => {
      const found = collections.get(storeId)
      return found && hasCounts(found) ? [found.productCountsAt ?? found.collectedAt] : []
    })
    const known = Math.max(0, ...times.filter((time) => time !== undefined))
    const read =
      known > 0 ? `${orderDate(known)} 기준` : running ? briefProgress(snapshot?.progress) : '수집 전'
    age.textContent = `${read} · 상품 수는 6시간마다 갱신`
    refresh.disabled = snapshot === undefined || running
    refresh.classList.toggle('turning', running)
    repaint(area, () => area.replaceChildren(tableOf(stores, collections, snapshot)))
    revealChosen()
  }

  function tableOf(
    stores: readonly StoreListRow[],
    collections: ReadonlyMap<string, StoreCollection>,
    snapshot?: OrdersSnapshot,
  ) {
    const columns = further.filter(([key]) =>
      stores.some(({ storeId }) => (collections.get(storeId)?.productStatuses?.[key] ?? 0) > 0),
    )
    const totals = stores.map(({ storeId }) => collections.get(storeId)?.productStatuses?.total ?? 0)
    const most = Math.max(1, ...totals)
    const table = element('table')
    table.ariaLabel = '상품 현황 — 줄을 눌러 작업할 스토어 선택'
    const head = element('tr')
    const labels = ['스토어', '전체', '판매중', '품절', ...columns.map(([, label]) => label), '수정요청']
    for (const label of labels) {
      const cell = element('th', label)
      cell.scope = 'col'
      head.append(cell)
    }
    table.createTHead().append(head)
    const body = table.createTBody()
    for (const store of stores) {
      const collection = collections.get(store.storeId)
      const row = tag(body.insertRow(), `product-store:${store.storeId}`)
      row.tabIndex = 0
      row.title = `${store.title} 선택`
      row.ariaCurrent = store.storeId === selected() ? 'true' : null
      row.addEventListener('click', () => select(store.storeId))
      row.append(nameCell(store))
      if (collection && hasCounts(collection)) {
        row.append(...countCells(collection, columns, most))
      } else {
        const reason = row.insertCell()
        reason.colSpan = 4 + columns.length
        reason.className = 'muted'
        reason.textContent = countStatus(store.storeId, collection, snapshot)
      }
    }
    return table
  }

  return { section, show }
}

const hasCounts = ({ productCounts, productStatuses }: StoreCollection) =>
  productCounts !== undefined || productStatuses !== undefined

function nameCell({ title, marketplaceType, registerSetupMissing = [] }: StoreListRow) {
  const store = element('div', undefined, 'store')
  store.append(element('span', title, 'cut'))
  if (marketplaceType !== 'naver') store.append(element('span', namesOf(marketplaceType).name, 'muted'))
  if (registerSetupMissing.length > 0) {
    store.append(element('span', `· 설정 필요: ${registerSetupMissing.join(', ')}`, 'error'))
  }
  const cell = element('td')
  cell.append(store)
  return cell
}

function countCells(
  { productCounts, productStatuses }: StoreCollection,
  columns: readonly (readonly [keyof ProductStatusCounts, string])[],
  most: number,
) {
  const values = [
    productStatuses?.total,
    productStatuses?.sale ?? productCounts?.onSale,
    productStatuses?.outOfStock ?? productCounts?.outOfStock,
    ...columns.map(([key]) => productStatuses?.[key]),
    productCounts?.modifyRequest,
  ]
  // A number that nobody has read is not 0.
  return values.map((value, index) => {
    const cell = element('td', undefined, 'figure')
    if (index === 0 && productStatuses) cell.append(fillBar(productStatuses, most))
    cell.append(element('span', figure(value)))
    return cell
  })
}

/** How full the store is beside the others, and how much of it can be bought. */
function fillBar({ total, sale, outOfStock }: ProductStatusCounts, most: number) {
  const bar = element('span', undefined, 'fill-bar')
  bar.ariaHidden = 'true'
  for (const [kind, count] of [
    ['sale', sale],
    ['sold-out', outOfStock],
    ['other', Math.max(0, total - sale - outOfStock)],
  ] as const) {
    const part = element('span', undefined, kind)
    part.style.width = `${(100 * count) / most}%`
    bar.append(part)
  }
  return bar
}

/** Why a store has no numbers. */
function countStatus(storeId: string, collection?: StoreCollection, snapshot?: OrdersSnapshot): string {
  if (collection === undefined) {
    return snapshot?.running ? storeWaitLabel(snapshot.progress, storeId) : '수집 전'
  }
  const { state, message } = collection
  if (state === 'ok') return '상품 수를 가져오지 못했습니다 (앱 상태 확인)'
  if (message) return message
  return (
    {
      'logged-out': '로그인 필요',
      'wrong-account': '다른 계정',
      skipped: '로그인 창 열림',
      error: '수집 오류',
    }[state] ?? '수집 오류'
  )
}
