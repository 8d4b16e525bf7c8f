import type { IpcResult } from '../../shared/bridge-contract'
import { button } from '../ui/elements'
import { tag } from '../ui/repaint'

/** A part of the drawer. It is redrawn only when `shows` has changed. */
export interface DrawerPart {
  key: string
  shows: unknown
  draw: () => HTMLElement
}

/**
 * The actions that the buttons of the notification centre have started. They are kept here because every pushed change
 * replaces the buttons.
 */
export class DrawerActions {
  readonly #running = new Set<string>()

  constructor(
    private readonly deps: {
      isCurrent: () => boolean
      /** An empty message clears the line. */
      say: (message: string) => void
      draw: () => void
    },
  ) {}

  readonly isRunning = (key: string): boolean => this.#running.has(key)

  /** The running actions of this task, notice or store. */
  runningFor(id: string): string[] {
    return [...this.#running].filter((key) => key.includes(id))
  }

  /** `key` identifies the button across redraws. The button is disabled while its work runs. */
  button(
    label: string,
    key: string,
    work: () => Promise<IpcResult>,
    { question, busyLabel = label }: { question?: string; busyLabel?: string } = {},
  ): HTMLButtonElement {
    const isRunning = this.isRunning(key)
    const made = button(isRunning ? busyLabel : label, () => {
      if (question === undefined || confirm(question)) void this.run(key, work)
    })
    made.disabled = isRunning
    return tag(made, key)
  }

  async run(key: string, work: () => Promise<IpcResult>): Promise<void> {
    if (this.isRunning(key)) return
    const { isCurrent, say, draw } = this.deps
    this.#running.add(key)
    say('')
    draw()
    const failure = await failureOf(work)
    this.#running.delete(key)
    if (!isCurrent()) return
    if (failure !== undefined) say(failure)
    draw()
  }
}

async function failureOf(work: () => Promise<IpcResult>): Promise<string | undefined> {
  try {
    const answer = await work()
    return answer.ok ? undefined : answer.error.message
  } catch {
    return '요청을 처리하지 못했습니다. 다시 시도하세요.'
  }
}
