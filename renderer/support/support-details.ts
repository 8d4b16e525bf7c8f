/*
 * Draws an unfoldable block with a health table, the results of the center checks, asset versions
 * and the latest log lines. `show` stores each snapshot, but drawing waits until the block is
 * open, and unfolding it draws whatever was stored last. The facts are replaced as a whole each
 * time. The log goes through a keyed list instead, so that its lines can keep their unfolded
 * state, and it has filters that draw it again without a new snapshot.
 */
import type { DiagLogEntry, DiagnosticsSnapshot, HealthRow } from '../../shared/diagnostics/log-record'
import { diagnosticName } from '../../shared/diagnostics/operation-names'
import { deriveDiagnosticStatus, visibleDiagnosticRows } from '../../shared/diagnostics/operation-status'
import { ask } from '../ui/bridge'
import { button, element } from '../ui/elements'
import { keyedList } from '../ui/lists/keyed-list'
import { repaint } from '../ui/repaint'
import { operationOf } from './problem-banner'

const MOST_ENTRIES = 200
/**
 * Tests for undefined and not for falsy, so a time of 0 is still shown as a date.
 */
const dateTime = (time?: number) => (time === undefined ? '—' : new Date(time).toLocaleString('ko-KR'))

/** What the maker's support asks for. It is drawn only while it is unfolded. */
export function supportDetails() {
  const whole = element('details', undefined, 'support-details')
  let snapshot: DiagnosticsSnapshot | undefined
  const facts = element('div')
  const log = logList()
  whole.append(
    element('summary', '자세히 — 문제가 있을 때 지원용'),
    button('로그 폴더 열기', () => ask(kovela.diagnostics.openLogs())),
    facts,
    ...log.parts,
  )
  // Snapshots that came while it was folded were only stored, so unfolding has to draw them.
  whole.addEventListener('toggle', draw)

  function draw() {
    if (!whole.open || snapshot === undefined) return
    const { health, contractChecks, centerAssets, entries } = snapshot
    repaint(facts, () =>
      facts.replaceChildren(
        element('h3', '기능별 상세 상태'),
        healthTable(visibleDiagnosticRows(health, Date.now())),
        element('h3', '센터 화면 점검'),
        ...(contractChecks.length > 0
          ? contractChecks.map(({ name, ok, status, detail = '' }) => {
              // An unknown status is looked at first, as `ok` says nothing reliable then. Only a
              // real failure gets the warning style below.
              const result = status === 'unknown' ? '확인 불가' : ok ? '정상' : '실패'
              return element(
                'p',
                `${result} · ${name} · ${detail}`,
                result === '실패' ? 'warning' : undefined,
              )
            })
          : [element('p', '첫 주문 수집 성공 후 점검합니다.', 'muted')]),
        element('h3', '센터 자산 버전'),
        element('pre', JSON.stringify(centerAssets, null, 2)),
      ),
    )
    log.show(entries)
  }

  return {
    element: whole,
    show(next: DiagnosticsSnapshot) {
      snapshot = next
      draw()
    },
  }
}

function healthTable(rows: readonly HealthRow[]) {
  const table = element('table')
  const head = element('tr')
  for (const title of ['기능', '마지막 성공', '마지막 실패', '24h 실패 수', '상태']) {
    const cell = element('th', title)
    // Ties each heading to its column for screen readers.
    cell.scope = 'col'
    head.append(cell)
  }
  const body = element('tbody')
  for (const row of rows) {
    const line = element('tr')
    const cells = [
      `${operationOf(row)} · ${diagnosticName(row)}`,
      dateTime(row.lastSuccessAt),
      dateTime(row.lastFailureAt),
      String(row.failures24h),
      deriveDiagnosticStatus(row, Date.now()).label,
    ]
    line.append(...cells.map((text) => element('td', text)))
    body.append(line)
  }
  const header = element('thead')
  header.append(head)
  table.append(header, body)
  return table
}

/** The newest lines of the log. A line that was unfolded stays so when others are added. */
function logList() {
  const level = choiceList('수준', '모든 수준', ['error', 'warn', 'info'])
  // Starts with the choice for all areas only. The others are added as they turn up in the
  // entries.
  const area = choiceList('영역', '모든 영역', [])
  const lines = element('div', undefined, 'log-lines')
  let entries: readonly DiagLogEntry[] = []
  const place = keyedList<{ key: string; entry: DiagLogEntry }>(lines, {
    key: ({ key }) => key,
    // The key holds the whole entry, so a line with the same key has the same content and there is
    // no change to report.
    signature: () => '',
    draw: ({ entry }) => logLine(entry),
  })

  function draw() {
    // Entries have no id of their own, and several may be equal.
    const seen = new Map<string, number>()
    // Equal entries are told apart by their turn: two of them get keys that begin with 1 and 2.
    // Counting comes before filtering, so changing a filter does not give a line another key.
    const chosen = entries
      .map((entry) => {
        const name = JSON.stringify(entry)
        const turn = (seen.get(name) ?? 0) + 1
        seen.set(name, turn)
        return { entry, key: `${turn} ${name}` }
      })
      .filter(({ entry }) => [entry.level, ''].includes(level.value) && [entry.area, ''].includes(area.value))
    // The cut comes after the filters, so up to 200 matching lines are shown and not just the
    // matches among the last 200. The end of the list goes on top.
    place(chosen.slice(-MOST_ENTRIES).toReversed())
  }
  level.addEventListener('change', draw)
  area.addEventListener('change', draw)
  const filters = element('div', undefined, 'button-row')
  filters.append(level, area)
  return {
    parts: [element('h3', '최근 로그 (최신 200건)'), filters, lines],
    // Areas are only ever added, never removed or rebuilt, so the choice of the seller survives
    // each new snapshot.
    show(next: readonly DiagLogEntry[]) {
      entries = next
      const known = new Set([...area.options].map(({ value }) => value))
      const found = new Set(entries.map((entry) => entry.area))
      for (const one of found) if (!known.has(one)) area.append(new Option(one, one))
      draw()
    },
  }
}

function choiceList(name: string, all: string, options: readonly string[]) {
  const list = element('select')
  list.ariaLabel = name
  // The empty value stands for all, and the filter in `draw` relies on it by accepting an empty
  // choice for any entry.
  list.append(new Option(all, ''), ...options.map((one) => new Option(one, one)))
  return list
}

function logLine(entry: DiagLogEntry) {
  const line = element('details')
  const { ts, level, area, operation, message } = entry
  line.append(element('summary', `${dateTime(ts)} · ${level} · ${area}.${operation} · ${message}`))
  const unfold = () => line.append(element('pre', JSON.stringify(entry, null, 2)))
  // The full entry is written out at the first unfolding, which spares the work for lines that
  // stay closed. Without `once`, each later toggle would append another copy.
  line.addEventListener('toggle', unfold, { once: true })
  return line
}
