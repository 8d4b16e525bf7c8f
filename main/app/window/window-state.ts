import type { AppWindow, Bounds } from '../../../platform/shell'
import type { Clock } from '../../base/clock'
import { reportStray } from '../../base/errors'
import { readState, writeState } from '../../base/state-file'

interface Place extends Partial<Bounds> {
  width: number
  height: number
  maximized: boolean
}

const SMALLEST = { minWidth: 960, minHeight: 600 }
const FIRST: Place = { width: 1280, height: 800, maximized: false }

/** Waits this long after the last move, because a drag reports many. */
const STILL_MS = 250

/** Where the main window stands, kept for the next start. */
export class WindowPlace {
  /** `file`: `window-state.json` in the data folder. */
  constructor(private readonly deps: { file: string; clock: Pick<Clock, 'after'> }) {}

  /** Without a usable file it has no x and y, and the system chooses the place. */
  loadWindowState(): Place & typeof SMALLEST {
    const reading = readState(this.deps.file, placeIn)
    const place = reading.state === 'read' ? reading.content : FIRST
    return { ...place, ...SMALLEST }
  }

  /** Saves it once the window stands still, and when it closes. */
  rememberWindowState(window: AppWindow) {
    let place: Place | undefined
    let cancel = () => {}
    const save = () => {
      cancel()
      if (place !== undefined) this.#write(place)
      place = undefined
    }
    const changed = () => {
      cancel()
      if (window.isMinimized()) return
      const { x, y, width, height } = window.normalBounds()
      place = { x, y, width, height, maximized: window.isMaximized() }
      cancel = this.deps.clock.after(STILL_MS, save)
    }
    for (const event of ['resize', 'move', 'maximize', 'unmaximize'] as const) window.on(event, changed)
    window.on('closed', save)
  }

  #write(place: Place) {
    try {
      writeState(this.deps.file, place)
    } catch (error) {
      reportStray(new Error('창 위치를 저장하지 못했습니다.', { cause: error }))
    }
  }
}

function placeIn(json: unknown): Place {
  // oxlint-disable-next-line typescript/no-unsafe-type-assertion -- each field is examined here
  const { x, y, width, height, maximized } = json as Record<keyof Place, unknown>
  if (!isPixels(x) || !isPixels(y) || !isPixels(width) || !isPixels(height)) {
    throw new Error('This is no place of a window')
  }
  return {
    x,
    y,
    width: Math.max(width, SMALLEST.minWidth),
    height: Math.max(height, SMALLEST.minHeight),
    maximized: maximized === true,
  }
}

const isPixels = (value: unknown): value is number => Number.isInteger(value)
