import { type AutomationState, automationStatus } from '../../shared/diagnostics/automation-status'
import { button, element, mark } from '../ui/elements'
import type { Home, Wanted } from './home-parts'
import type { PageId } from './nav-config'
import { versionButton } from './version-button'

interface Setting {
  page: PageId
  wanted?: Wanted
  /** The place in the seller's words. */
  place: string
}

const orderSettings: Setting = { page: 'orders', wanted: { settings: true }, place: '주문 설정' }

const automations = [
  { key: 'autoOrder', label: '자동 발주', setting: orderSettings },
  { key: 'autoInvoice', label: '자동 송장', setting: orderSettings },
  { key: 'autoCancel', label: '자동 취소', setting: orderSettings },
  { key: 'autoFill', label: '자동 채우기', setting: { page: 'products', place: '상품관리 화면' } },
] as const satisfies readonly { key: string; label: string; setting: Setting }[]

/** Shows which automations are on. Each item leads to the page where it is set. */
export function statusBar({ data, settings, version: update, go }: Home) {
  const bar = element('footer', undefined, 'status-bar')
  bar.role = 'group'
  bar.ariaLabel = '자동화 상태'
  const items = automations.map(({ key, label, setting }) => {
    const { page, wanted, place }: Setting = setting
    return { key, label, place, item: statusItem(label, () => go(page, wanted)) }
  })
  const toAppSettings = () => go('app-settings')
  const sleep = statusItem('절전 방지', toAppSettings)
  const version = versionButton({ ...update, toAppSettings })
  const [order, invoice, cancel, fill] = items.map(({ item }) => item.element)
  bar.append(
    ...[caption('자동화'), order, invoice, cancel, separator(), fill].filter((part) => part !== undefined),
    element('span', undefined, 'gap'),
    caption('앱'),
    sleep.element,
    separator(),
    version.element,
  )
  function show() {
    const summary = automationStatus(data.stores, settings)
    for (const { key, label, place, item } of items) item.show(automationTexts(summary[key], label, place))
    sleep.show(sleepTexts(settings.preventSleep))
  }
  show()
  return { element: bar, stores: show, settings: show, showVersion: version.show }
}

const caption = (text: string) => element('span', text, 'caption')

function separator(): HTMLElement {
  const made = element('span', undefined, 'separator')
  made.ariaHidden = 'true'
  return made
}

interface StatusTexts {
  state: AutomationState['state']
  value: string
  tooltip: string
  name: string
}

const lamps = { on: 'logged-in', off: 'unknown', partial: 'partial', none: 'unknown' } as const

function statusItem(label: string, action: () => void) {
  const made = button('', action)
  made.className = 'quiet status-item'
  const lamp = mark('unknown')
  const value = element('span', undefined, 'value only-seen')
  made.append(lamp, element('span', label), value)
  return {
    element: made,
    show({ state, value: text, tooltip, name }: StatusTexts) {
      made.dataset.state = state
      made.title = tooltip
      made.ariaLabel = name
      lamp.dataset.state = lamps[state]
      value.dataset.text = text
    },
  }
}

function automationTexts({ state, on, off }: AutomationState, label: string, place: string): StatusTexts {
  const total = on.length + off.length
  const value = { on: '켜짐', off: '꺼짐', partial: `${on.length}/${total}`, none: '—' }[state]
  const lines = [
    ...(on.length > 0 ? [`켜짐: ${on.join(', ')}`] : []),
    ...(off.length > 0 ? [`꺼짐: ${off.join(', ')}`] : []),
  ]
  const description = state === 'none' ? '자동으로 처리할 앱 운영 스토어가 없습니다' : lines.join('\n')
  return {
    state,
    value,
    tooltip: `${label}\n${description}\n\n누르면 ${place}으로 이동합니다`,
    name:
      state === 'partial' ? `${label} ${on.length}개 스토어 켜짐, ${off.length}개 꺼짐` : `${label} ${value}`,
  }
}

function sleepTexts(preventSleep: boolean): StatusTexts {
  const value = preventSleep ? '켜짐' : '꺼짐'
  const effect = preventSleep
    ? '앱이 켜져 있는 동안 컴퓨터가 잠자기로 들어가지 않습니다'
    : '컴퓨터가 잠자기로 들어가면 수집·자동 처리가 멈춥니다'
  return {
    state: preventSleep ? 'on' : 'off',
    value,
    tooltip: `컴퓨터 절전 방지 ${value} — ${effect}\n\n누르면 앱 설정으로 이동합니다`,
    name: `컴퓨터 절전 방지 ${value}`,
  }
}
