import type { Clock } from '../../main/base/clock'
import { Emitter } from '../../main/base/events'
import { Listeners } from '../../platform/listeners'
import type { QuitEvent, RuntimeInfo, ShellApp } from '../../platform/shell'

/** The start and the end of an application that has its data folder to itself. */
export class SimulatedLife implements ShellApp {
  readonly ready = Promise.resolve()
  readonly info: RuntimeInfo
  readonly #beforeQuit = new Listeners<[QuitEvent]>()
  readonly #quitCancelled = new Emitter()
  readonly #willQuit = new Emitter()
  readonly #allWindowsClosed = new Emitter()
  readonly onQuitCancelled = this.#quitCancelled.on
  readonly onWillQuit = this.#willQuit.on
  readonly onAllWindowsClosed = this.#allWindowsClosed.on
  #state: 'running' | 'asking' | 'ended' = 'running'

  /** `exit` ends the process. */
  constructor(
    { now }: Pick<Clock, 'now'>,
    private readonly exit: () => void,
    computerName: string,
  ) {
    const began = now()
    this.info = {
      packaged: false,
      version: '1.0.0',
      computerName,
      arguments: [],
      platform: 'linux',
      arch: 'x64',
      locale: 'ko-KR',
      uptime: () => now() - began,
      versions: { shell: '1.0.0', browser: '140.0.0.0', script: process.versions.node },
    }
  }

  async lockInstance() {
    return true
  }

  onActivate() {
    return () => {}
  }

  onGiveWay() {
    return () => {}
  }

  onBeforeQuit(listener: (event: QuitEvent) => void, options?: { first: boolean }) {
    return this.#beforeQuit.add(listener, options?.first)
  }

  allWindowsClosed() {
    if (this.#state !== 'ended') this.#allWindowsClosed.emit()
  }

  quit() {
    if (this.#state !== 'running') return
    this.#state = 'asking'
    let isCancelled = false
    const work: Promise<unknown>[] = []
    this.#beforeQuit.call({
      cancel() {
        isCancelled = true
      },
      waitFor: (one) => void work.push(one),
      get cancelled() {
        return isCancelled || work.length > 0
      },
    })
    if (!isCancelled && work.length === 0) {
      this.#state = 'ended'
      this.#willQuit.emit()
      this.exit()
      return
    }
    const goOn = () => {
      this.#state = 'running'
      if (isCancelled) this.#quitCancelled.emit()
      else this.quit()
    }
    if (isCancelled) goOn()
    else void Promise.allSettled(work).then(goOn)
  }
}
