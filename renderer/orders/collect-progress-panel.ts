import type { CollectProgress, CollectStoreRow } from '../../shared/orders/collect-progress-record'
import {
  chipLabel,
  completionLine,
  currentLine,
  DONE_VISIBLE_MS,
  doneVisible,
  formatElapsed,
  progressRatio,
  progressTitle,
  remainingLabel,
} from '../../shared/orders/collect-progress-texts'
import { MINUTE } from '../../shared/base/time'
import { element } from '../ui/elements'
import { clockTime } from '../ui/formats'
import { afterPress } from '../ui/repaint'

const TICK_MS = 5000

/** The fields that the snapshots of orders and inquiries share. */
interface Collection {
  running: boolean
  full?: boolean
  progress?: CollectProgress
}

interface CollectProgressPanel {
  element: HTMLElement
  update: (snapshot: Collection | undefined) => void
}

/**
 * Shows a collection of all stores, store by store, and its result for a few seconds after it has ended. One store is read
 * after each action on its orders, and what stands below must not jump for that.
 */
export function collectProgressPanel(kind: '주문' | '문의'): CollectProgressPanel {
  const panel = element('section', undefined, 'collect-progress')
  panel.ariaLabel = `${kind} 수집 진행`
  panel.hidden = true
  // Screen readers announce this text only, not the running times beside it.
  const spoken = element('p')
  spoken.role = 'status'
  spoken.ariaAtomic = 'true'
  const [title, activity] = [element('strong'), element('span', undefined, 'muted')]
  spoken.append(title, ' ', activity)
  const timing = element('span', undefined, 'timing muted')
  const bar = element('div', undefined, 'progress-bar')
  bar.role = 'progressbar'
  bar.ariaLabel = `${kind} 수집 진행률`
  bar.ariaValueMin = '0'
  bar.ariaValueMax = '100'
  const fill = element('div')
  bar.append(fill)
  const chips = element('ul', undefined, 'small-text')
  chips.ariaLabel = '스토어별 수집 상태'
  // Can be focused, so that the keyboard can scroll it when there are many stores.
  chips.tabIndex = 0
  panel.append(spoken, timing, bar, chips)

  let snapshot: Collection | undefined
  let tick: ReturnType<typeof setInterval> | undefined
  let hide: ReturnType<typeof setTimeout> | undefined

  function stopTimers() {
    clearInterval(tick)
    clearTimeout(hide)
  }

  function show() {
    stopTimers()
    const now = Date.now()
    const progress = snapshot?.progress
    if (progress?.full && doneVisible(progress, now)) {
      // The bar is green only when something was read.
      const mode = progress.stores.some(({ state }) => state === 'done') ? 'done' : 'failed'
      draw(mode, completionLine(progress, kind, clockTime), progress, mode === 'done' ? 100 : 0)
      hide = setTimeout(() => afterPress(show), DONE_VISIBLE_MS - (now - (progress.finishedAt ?? now)) + 50)
    } else if (!snapshot?.running || !snapshot.full) {
      panel.hidden = true
      delete panel.dataset.mode
    } else if (progress === undefined || progress.phase === 'done') {
      draw('preparing', `${kind} 수집 준비 중…`)
    } else {
      draw(progress.phase, progressTitle(progress, kind), progress, Math.round(progressRatio(progress) * 100))
      setText(activity, currentLine(progress) ?? '')
      showTiming(progress)
      tick = setInterval(() => {
        if (panel.isConnected) showTiming(progress)
        else stopTimers()
      }, TICK_MS)
    }
  }

  function draw(mode: string, text: string, progress?: CollectProgress, percent?: number) {
    panel.hidden = false
    if (panel.dataset.mode !== mode) panel.dataset.mode = mode
    setText(title, text)
    setText(activity, '')
    setText(timing, '')
    bar.ariaValueNow = percent === undefined ? null : String(percent)
    bar.ariaValueText = percent === undefined ? null : text
    fill.style.width = `${percent ?? 0}%`
    drawChips(progress?.stores ?? [])
  }

  function showTiming(progress: CollectProgress) {
    const now = Date.now()
    const remaining = remainingLabel(progress, now)
    setText(
      timing,
      formatElapsed(now - progress.startedAt) + (remaining === undefined ? '' : ` · ${remaining}`),
    )
  }

  let drawnStores = ''
  function drawChips(rows: readonly CollectStoreRow[]) {
    const stores = JSON.stringify(rows.map(({ storeId }) => storeId))
    if (stores !== drawnStores) chips.replaceChildren(...rows.map(() => element('li')))
    drawnStores = stores
    for (const [index, row] of rows.entries()) {
      const chip = chips.children[index]
      if (!(chip instanceof HTMLElement)) continue
      // Setting the same state again would restart the animation.
      if (chip.dataset.state !== row.state) chip.dataset.state = row.state
      setText(chip, chipLabel(row, kind))
    }
  }

  return {
    element: panel,
    update(next) {
      snapshot = next
      show()
    },
  }
}

function setText(node: HTMLElement, text: string) {
  if (node.textContent !== text) node.textContent = text
}

/** Returns the text that says when a failed collection is retried. `failure` is a short noun phrase. */
export function retryNotice(failure: string, retryAt: number, now = Date.now()): string {
  const minutes = Math.max(1, Math.ceil((retryAt - now) / MINUTE))
  return `${failure}에 실패했습니다. ${minutes}분 후(${clockTime(retryAt)})에 다시 시도합니다.`
}
