import type { LoginAlertCard, LoginAlertsSnapshot } from '../../shared/market/login-alerts'
import { marketplaces } from '../../shared/market/marketplace'
import type { Home, HomePart } from '../frame/home-parts'
import { ask } from '../ui/bridge'
import { button, element, mark } from '../ui/elements'
import { type Fold, foldKinds } from '../ui/fold-kinds'
import { follow } from '../ui/follow'
import { clockTime } from '../ui/formats'
import { keyedList } from '../ui/lists/keyed-list'
import { afterPress, tag } from '../ui/repaint'
import { logIn } from './log-in'

interface AlertRow {
  key: string
  tone: 'red' | 'orange' | 'blue'
  head: string
  rest: string
  action?: { label: string; run: () => unknown }
}

/** One line for each account that stops automatic work. It disappears when the problem is solved. */
export function loginAlerts({ isCurrent, data, go, strip: place }: Home): HomePart {
  let snapshot: LoginAlertsSnapshot = { cards: [] }
  /** The kinds of trouble whose accounts are listed although there are many. */
  const opened = new Set<string>()
  /** The stores that are known to be logged out. */
  let lost: ReadonlySet<string> = new Set()
  const strip = element('div', undefined, 'login-alerts scroll')
  strip.role = 'alert'
  strip.hidden = true
  const show = keyedList<AlertRow>(strip, {
    key: ({ key }) => key,
    signature: ({ tone, head, rest, action }) => JSON.stringify([tone, head, rest, action?.label]),
    draw: drawRow,
  })

  function rowOf(card: LoginAlertCard): AlertRow {
    const { key, stores } = card
    const who = stores.length > 1 ? `${stores[0]} 외 ${stores.length - 1}곳` : (stores[0] ?? '')
    if (!('market' in card)) {
      if (card.kind === 'ownerclan-balance') {
        return {
          key,
          tone: 'red',
          head: '오너클랜 충전금 부족',
          rest: ` · ${who} — 자동 발주를 멈췄습니다. 오너클랜에서 충전하면 다음 주문 수집 때 이어집니다`,
        }
      }
      const [head, effect] =
        card.kind === 'ownerclan'
          ? ['오너클랜 계정 확인 필요', '아이디·비밀번호를 확인하세요']
          : ['오너클랜 계정을 연결하세요', '연결해야 자동 발주가 시작됩니다']
      return {
        key,
        tone: 'orange',
        head,
        rest: ` · ${who} — ${effect}`,
        action: {
          label: '스토어 설정',
          run: () => go('stores', { storeId: card.storeId, step: 'ownerclan' }),
        },
      }
    }
    const account = ` · ${marketplaces[card.market].account} · ${who}`
    if (card.kind === 'blocked') {
      return {
        key,
        tone: 'orange',
        head: card.code === '429' ? '잠시 차단' : '접속 차단',
        rest: `${account} — ${clockTime(card.until)} 이후 자동으로 다시 확인`,
      }
    }
    const run = () => logIn(isCurrent, card.storeId, stores[0])
    if (card.kind === 'wrong-password') {
      return {
        key,
        tone: 'red',
        head: '비밀번호 확인 필요',
        rest: `${account} — 저장된 비밀번호로 로그인되지 않습니다. 새 비밀번호로 로그인해 주세요`,
        action: { label: '로그인', run },
      }
    }
    return card.kind === 'two-factor'
      ? {
          key,
          tone: 'red',
          head: '본인인증 필요',
          rest: `${account} — 인증을 마치면 주문 수집이 이어집니다`,
          action: { label: '인증 계속', run },
        }
      : {
          key,
          tone: 'red',
          head: '로그인 필요',
          rest: `${account} — 로그인 전까지 주문 수집이 멈춥니다`,
          action: { label: '로그인', run },
        }
  }

  function foldRow({ fold, entries, isOpen }: Fold<AlertRow>): AlertRow {
    const effects = new Set(entries.map(({ rest }) => rest.split(' — ')[1]))
    const run = () => {
      if (!opened.delete(fold)) opened.add(fold)
      redraw()
    }
    return {
      key: `fold ${fold}`,
      tone: entries[0]?.tone ?? 'red',
      head: fold,
      rest: [` · 계정 ${entries.length}개`, ...(effects.size === 1 ? effects : [])].join(' — '),
      action: { label: isOpen ? '접기' : '펼치기', run },
    }
  }

  function redraw() {
    if (!isCurrent()) return
    const { cards, progress } = snapshot
    const running: AlertRow[] = progress
      ? [
          {
            key: 'progress',
            tone: 'blue',
            head: `로그인 진행 중 ${progress.current}/${progress.total}`,
            rest: ' — 열린 창에서 로그인해 주세요',
            action: { label: '멈추기', run: () => ask(kovela.login.stop()) },
          },
        ]
      : []
    const alerts = foldKinds(cards.map(rowOf), ({ head }) => head, opened)
    const rows = [...running, ...alerts.map((row) => ('fold' in row ? foldRow(row) : row))]
    strip.hidden = rows.length === 0
    show(rows)
  }

  place.add(strip)
  const end = follow({
    listen: kovela.loginAlerts.onUpdated,
    read: kovela.loginAlerts.get,
    take(next) {
      snapshot = next
      data.takeLogins(next.isLoggedOut === true)
      // The last collection may have read them, and the menu would still call them connected.
      const storeIds = next.cards.flatMap((card) => ('storeIds' in card ? card.storeIds : []))
      for (const id of storeIds) if (!lost.has(id)) data.takeConnection(id, { state: 'logged-out' })
      lost = new Set(storeIds)
      // A new line moves the page below it.
      afterPress(redraw)
    },
  })
  return { end }
}

function drawRow({ key, tone, head, rest, action }: AlertRow) {
  const row = element('div', undefined, 'login-alert in-row')
  row.dataset.tone = tone
  row.title = head + rest
  if (tone !== 'blue') row.append(mark('alert'))
  const text = element('p', undefined, 'cut')
  text.append(element('strong', head), rest)
  row.append(text)
  if (action) {
    const made = button(action.label, action.run)
    // Other rows have buttons with the same text.
    made.ariaLabel = `${head}${rest.split(' — ')[0]} ${action.label}`
    row.append(tag(made, key))
  }
  return row
}
