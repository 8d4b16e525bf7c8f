import type { QuitEvent } from '../../../platform/shell'
import { isNewer } from '../../../platform/desktop/updates/feed'
import { MisplacedError } from '../../../platform/desktop/updates/installer'
import type { UpdateEngine, UpdateEvent } from '../../../platform/desktop/updates/update-engine'
import { recordOf } from '../../../shared/base/checks'
import { DAY, MINUTE, SECOND } from '../../../shared/base/time'
import type { DiagLogInput } from '../../../shared/diagnostics/log-record'
import type { LocalNotice } from '../../../shared/notices/notice-record'
import type { UpdateState } from '../../../shared/notices/update-state'
import { assertNever } from '../../base/assert-never'
import { Cleanup } from '../../base/cleanup'
import type { Clock } from '../../base/clock'
import { reportStray } from '../../base/errors'
import { readState, writeState } from '../../base/state-file'
import { diag } from '../../diagnostics/diag'

const UPDATE_START_DELAY = 30 * SECOND
const UPDATE_INTERVAL = 10 * MINUTE
/** How long nobody may have touched the computer, nor had the notice, before it restarts by itself. */
const AUTO_RESTART_IDLE = 10 * MINUTE

/** How long an unfinished answer to a customer holds up a restart that nobody at the computer has asked for. */
const DRAFT_LASTS = { unattended: 7 * DAY, forced: 10 * MINUTE }

interface Attempt {
  version: string
  /** Nobody was at the computer. */
  unattended: boolean
  /** The seller knows how it ended. */
  told: boolean
}

/** Earlier copies wrote the version alone, and told of the restart before it. */
function readAttempt(content: unknown): Attempt {
  if (typeof content === 'string') return { version: content, unattended: true, told: true }
  const { version, unattended, told } = recordOf(content)
  return { version: String(version), unattended: unattended === true, told: told !== false }
}

/** Work of several steps rests for a moment between them, and a restart there would leave the others undone. */
const REST_MS = 5 * SECOND

const messages = {
  idle: '업데이트 확인 대기',
  dev: '개발 실행에서는 업데이트를 확인하지 않습니다',
  checking: '업데이트 확인 중…',
  latest: '최신 버전입니다',
  ready: '재시작 필요',
  deferred: '진행 중인 센터·오너클랜 작업이 끝나면 재시작합니다',
  error: '업데이트를 확인하지 못했습니다. 잠시 후 다시 시도하세요',
  misplaced: '코벨라를 종료하고 응용 프로그램 폴더로 옮긴 다음 다시 여세요. 그래야 업데이트할 수 있습니다',
}

interface AppUpdatesDeps {
  clock: Clock
  version: string
  /** Missing in a development run, which is never updated. */
  engine?: Pick<UpdateEngine, 'on' | 'check' | 'quitAndInstall' | 'unattended' | 'stop'>
  /** Whether work is under way that must not be cut off. */
  busy: () => boolean
  /** Seconds since somebody used the computer; undefined where the system does not tell. */
  idleSeconds: () => Promise<number | undefined>
  /** When the seller last typed an answer that is not sent yet. It is lost with the process. */
  draftedAt: () => number | undefined
  beforeUnattendedRestart: () => void
  notice: (notice: LocalNotice) => void
  changed: (state: UpdateState) => void
  /** Remembers the version for which the application last restarted. */
  file: string
}

/**
 * Keeps the application up to date without ever cutting off work in a seller center or at OwnerClan. A downloaded
 * version is installed when the seller asks for it, when the application quits, when nobody uses the computer, or when
 * the maker asks for it.
 */
export class AppUpdates {
  #state: UpdateState
  #check: Promise<UpdateState> | undefined
  #readyAt: number | undefined
  #busyAt = Number.NEGATIVE_INFINITY
  /** The application ends, for the new version or with the computer. Nothing else may begin, nor hold that up. */
  #isEnding = false
  /** The maker has asked for this update: it does not wait for a quiet moment. */
  #forced = false
  #forcedCheck = false
  #stopWatch: (() => void) | undefined
  #stopRetry: (() => void) | undefined
  readonly #cleanup = new Cleanup()

  constructor(private readonly deps: AppUpdatesDeps) {
    const status = deps.engine ? 'idle' : 'dev'
    this.#state = { currentVersion: deps.version, status, message: messages[status] }
  }

  readonly snapshot = (): UpdateState => ({ ...this.#state })

  start() {
    const { clock, engine } = this.deps
    if (engine === undefined) {
      log('UPDATE_DEV_SKIP', messages.dev)
      return
    }
    const check = () => void this.check()
    const begin = () => {
      this.#tellOutcome()
      check()
    }
    this.#cleanup.add(
      engine.on((event) => this.#hear(event)),
      clock.after(UPDATE_START_DELAY, begin, { background: true }),
      clock.every(UPDATE_INTERVAL, check, { background: true }),
    )
  }

  stop() {
    this.#cleanup.run()
    this.#endWaiting()
    this.#forced = false
    this.#forcedCheck = false
  }

  /** Never rejects. Calls at the same time share one check. */
  readonly check = (): Promise<UpdateState> => {
    const { engine } = this.deps
    if (engine === undefined || this.#isReady() || this.#state.status === 'downloading') {
      return Promise.resolve(this.snapshot())
    }
    this.#check ??= this.#ask(engine).finally(() => {
      this.#check = undefined
    })
    return this.#check
  }

  /** The maker asks for an update. Call `applyForced` when this returns `ready` or `deferred`. */
  async forceCheck(): Promise<UpdateState> {
    if (this.deps.engine === undefined) return this.snapshot()
    this.#forced = true
    if (this.#isReady()) return this.snapshot()
    this.#forcedCheck = true
    const state = await this.check()
    // Else a later, ordinary download would restart the application at once.
    if (state.status === 'latest' || state.status === 'error') this.#forced = false
    this.#forcedCheck = false
    return state
  }

  applyForced() {
    // Asked again each minute.
    if (!this.#forced || this.#isEnding || !this.#isReady() || this.#hasDraft(DRAFT_LASTS.forced)) return
    this.#forced = false
    this.#tell(
      'app-update-forced',
      '코벨라 업데이트',
      `코벨라 팀 요청으로 새 버전(${this.#version()})으로 재시작합니다`,
    )
    this.restart()
  }

  /** Restarts now, or as soon as no work is under way. */
  readonly restart = (unattended = false) => {
    const { clock, engine } = this.deps
    if (engine === undefined || this.#isEnding || !this.#isReady()) return
    if (this.#isBusy()) {
      if (this.#state.status === 'deferred') return
      this.#set({ status: 'deferred', message: messages.deferred })
      log('UPDATE_DEFERRED', '진행 중인 작업 때문에 앱 업데이트 재시작을 보류했습니다.')
      this.#tell('app-update-deferred', '업데이트 재시작 대기', messages.deferred)
      this.#stopRetry ??= clock.every(SECOND, () => this.restart())
      return
    }
    this.#endWaiting()
    this.#isEnding = true
    log('UPDATE_INSTALL', '작업 완료 후 앱 업데이트를 적용합니다.')
    try {
      this.#remember({ version: this.#version(), unattended, told: false })
      engine.quitAndInstall(unattended ? 'silent' : 'attended')
    } catch (error) {
      this.#hear({ kind: 'error', error })
    }
  }

  /** Has to be asked before all other listeners: while work is under way, the quit becomes a restart after it. */
  readonly beforeQuit = (event: QuitEvent) => {
    if (this.#isEnding || !this.#isReady() || !this.#isBusy()) return
    event.cancel()
    this.restart()
  }

  /**
   * The computer shuts down, or an installer or uninstaller wants our place. Neither waits for work. An installer of ours
   * would be ended halfway, or bring back what is being removed.
   */
  readonly giveWay = () => {
    this.#isEnding = true
    this.deps.engine?.stop()
  }

  async #ask(engine: Pick<UpdateEngine, 'check'>): Promise<UpdateState> {
    this.#set({ status: 'checking', message: messages.checking })
    log('UPDATE_CHECK', '앱 업데이트 확인 시작')
    try {
      await engine.check()
    } catch (error) {
      if (!this.#isReady()) this.#set(failedBy(error))
      log('UPDATE_CHECK_FAILED', '앱 업데이트 확인 실패', { level: 'warn', cls: classOf(error) })
    }
    return this.snapshot()
  }

  #hear(event: UpdateEvent) {
    switch (event.kind) {
      case 'available':
        if (this.#isReady()) return
        this.#set({ ...downloading(0), version: event.version })
        log('UPDATE_AVAILABLE', '새 앱 버전을 확인했습니다.')
        return
      case 'none':
        if (!this.#isReady()) {
          this.#forced = false
          this.#set({ status: 'latest', message: messages.latest })
        }
        log('SUCCESS', '앱 업데이트 확인 완료')
        return
      case 'progress':
        if (!this.#isReady()) this.#set(downloading(event.percent))
        return
      case 'downloaded':
        this.#downloaded(event.version)
        return
      case 'error':
        this.#failed(event.error)
        return
      default:
        assertNever(event)
    }
  }

  #downloaded(version: string) {
    const { clock } = this.deps
    this.#set({ status: 'ready', message: messages.ready, percent: 100, version })
    log('UPDATE_READY', '앱 업데이트 다운로드 완료')
    const minutes = AUTO_RESTART_IDLE / MINUTE
    // Where a password is needed it never restarts by itself.
    const alone = this.deps.engine?.unattended()
      ? `. ${minutes}분 동안 PC를 쓰지 않으면 자동으로 재시작합니다`
      : ''
    const text = `새 버전 ${version} 준비 완료 — 재시작하면 적용됩니다${alone}`
    this.#tell('app-update-ready', '코벨라 업데이트', text)
    this.#readyAt ??= clock.now()
    this.#watch()
    if (this.#forced && !this.#forcedCheck) this.applyForced()
  }

  #failed(error: unknown) {
    log('UPDATE_FAILED', '앱 업데이트 확인 또는 다운로드 실패', { level: 'warn', cls: classOf(error) })
    if (error instanceof MisplacedError) {
      const { version } = this.deps
      this.#tell('app-update-misplaced', '코벨라를 업데이트할 수 없습니다', messages.misplaced, version)
    }
    if (this.#isEnding) {
      // The package was changed or deleted after its download, so it is downloaded again.
      this.#isEnding = false
      this.#readyAt = undefined
      this.#set(failedBy(error))
      void this.check()
    } else if (!this.#isReady()) {
      this.#forced = false
      this.#set(failedBy(error))
    }
  }

  #watch() {
    const look = () => {
      this.applyForced()
      void this.#autoRestart().catch(reportStray)
    }
    this.#stopWatch ??= this.deps.clock.every(MINUTE, look, { background: true })
  }

  async #autoRestart() {
    const { clock, engine, idleSeconds, beforeUnattendedRestart, file } = this.deps
    const isDue = () => {
      if (this.#isEnding || this.#state.status !== 'ready' || this.#readyAt === undefined) return false
      const waited = clock.now() - this.#readyAt
      // A time in the future means that the clock was set back: it counts as over.
      const isTime = waited < 0 || waited >= AUTO_RESTART_IDLE
      return isTime && !this.#isBusy() && !this.#hasDraft(DRAFT_LASTS.unattended)
    }
    if (!isDue() || !engine?.unattended()) return
    if (((await idleSeconds()) ?? 0) < AUTO_RESTART_IDLE / SECOND || !isDue()) return
    const version = this.#version()
    const last = readState(file, readAttempt)
    // An installation that fails starts the old version again, which must not do the same all night long.
    if (last.state === 'read' && last.content.version === version) return
    const minutes = AUTO_RESTART_IDLE / MINUTE
    log('UPDATE_AUTO_RESTART', `PC 미사용 ${minutes}분 — 앱 업데이트를 자동으로 적용합니다.`)
    beforeUnattendedRestart()
    this.restart(true)
  }

  #remember(attempt: Attempt) {
    writeState(this.deps.file, attempt)
  }

  /** Says what has become of the last restart for an update. Only the version that runs now knows it. */
  #tellOutcome() {
    const last = readState(this.deps.file, readAttempt)
    if (last.state !== 'read' || last.content.told) return
    const { version, unattended } = last.content
    if (isNewer(version, this.deps.version)) {
      const text = `새 버전(${version})을 설치하지 못했습니다. 앱 설정에서 다시 시도하세요`
      this.#tell('app-update-failed', '코벨라 업데이트', text, version)
    } else if (unattended) {
      const text = `PC를 쓰지 않는 동안 새 버전(${version})으로 자동 재시작했습니다`
      this.#tell('app-update-auto', '코벨라 자동 업데이트', text, version)
    }
    this.#remember({ ...last.content, told: true })
  }

  #isReady = () => this.#state.status === 'ready' || this.#state.status === 'deferred'

  #hasDraft(lasts: number): boolean {
    const typed = this.deps.draftedAt()
    return typed !== undefined && Math.abs(this.deps.clock.now() - typed) < lasts
  }

  #isBusy(): boolean {
    const now = this.deps.clock.now()
    if (this.#works()) this.#busyAt = now
    const rest = now - this.#busyAt
    return rest >= 0 && rest < REST_MS
  }

  #works(): boolean {
    try {
      return this.deps.busy()
    } catch {
      return true
    }
  }

  #endWaiting() {
    this.#stopRetry?.()
    this.#stopWatch?.()
    this.#stopRetry = undefined
    this.#stopWatch = undefined
  }

  #version = () => this.#state.version ?? ''

  #set(change: Partial<UpdateState>) {
    this.#state = { ...this.#state, ...change }
    this.deps.changed(this.snapshot())
  }

  #tell(type: string, title: string, body: string, version = this.#version()) {
    const createdAt = this.deps.clock.now()
    const notificationId = `${type}:${version}`
    this.deps.notice({ notificationId, createdAt, handler: 'human', type, title, body })
  }
}

const failedBy = (error: unknown) => ({
  status: 'error' as const,
  message: error instanceof MisplacedError ? messages.misplaced : messages.error,
})

const classOf = (error: unknown) => (error instanceof MisplacedError ? 'business' : 'upstream')

function downloading(percent: number): Pick<UpdateState, 'status' | 'message' | 'percent'> {
  const whole = Math.min(100, Math.max(0, Math.round(percent)))
  return { status: 'downloading', percent: whole, message: `다운로드 중 ${whole}%` }
}

/** What the engine reports (addresses, error texts) is not logged. */
const log = (code: string, message: string, more: Partial<DiagLogInput> = {}) =>
  diag.log({ level: 'info', area: 'app', operation: 'update', code, message, ...more })
