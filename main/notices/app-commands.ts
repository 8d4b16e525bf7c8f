import type { AppCommand } from '../../shared/market/automation-lease'
import type { LocalNotice } from '../../shared/notices/notice-record'
import type { UpdateState } from '../../shared/notices/update-state'
import type { Clock } from '../base/clock'
import { messageOf } from '../base/errors'
import { classifyError } from '../diagnostics/classify'
import { diag } from '../diagnostics/diag'

const RESULT_MAX_LENGTH = 500

interface CommandResult {
  ok: boolean
  result: string
}

interface AppCommandsDeps {
  clock: Pick<Clock, 'now'>
  /** Sends an error report that the maker asks for, and returns its id. */
  report: (message: string) => Promise<string>
  updates: { forceCheck: () => Promise<UpdateState>; applyForced: () => void }
  reply: (commandId: string, result: CommandResult) => Promise<unknown>
  notice: (notice: LocalNotice) => void
}

/** Carries out what the maker's support asks of this copy, each command once and one after another. */
export class AppCommands {
  readonly #taken = new Set<string>()
  #queue: Promise<unknown> = Promise.resolve()

  constructor(private readonly deps: AppCommandsDeps) {}

  readonly run = (commands: readonly AppCommand[]) => {
    for (const command of commands) {
      if (!command.commandId || this.#taken.has(command.commandId)) continue
      this.#taken.add(command.commandId)
      this.#queue = this.#queue.then(() => this.#run(command)).catch(() => {})
    }
  }

  async #run(command: AppCommand) {
    const { type } = command
    if (type === 'error-report') await this.#report(command)
    else if (type === 'update') await this.#update(command)
    else await this.#reply(command, { ok: false, result: '지원하지 않는 명령입니다' })
  }

  async #report(command: AppCommand) {
    const { clock, report, notice } = this.deps
    try {
      const id = await report(command.message ?? '')
      await this.#reply(command, { ok: true, result: textOf(id, '신고 접수') })
      notice({
        notificationId: `app-command:${command.commandId}`,
        createdAt: clock.now(),
        handler: 'human',
        type: 'app-command',
        title: '코벨라 상태 점검',
        body: '코벨라 팀 요청으로 진단 정보(오류 기록·설정)를 보냈습니다. 신고 내역에서 볼 수 있습니다.',
      })
    } catch (error) {
      await this.#reply(command, {
        ok: false,
        result: textOf(messageOf(error), '오류 신고를 보내지 못했습니다'),
      })
    }
  }

  async #update(command: AppCommand) {
    const { updates } = this.deps
    try {
      await this.#reply(command, outcomeOf(await updates.forceCheck()))
      // After the answer, because this may end the application.
      updates.applyForced()
    } catch (error) {
      const result = textOf(messageOf(error), '업데이트를 확인하지 못했습니다')
      await this.#reply(command, { ok: false, result })
    }
  }

  async #reply({ commandId, type }: AppCommand, result: CommandResult) {
    const name = `${type}, ${commandId}`
    try {
      await this.deps.reply(commandId, result)
    } catch (error) {
      const message = `앱 제어 명령 결과 회신 실패 (${name}): ${messageOf(error, '알 수 없는 오류')}`
      log('COMMAND_RESULT_FAILED', message, { level: 'warn', cls: classifyError(error) })
    }
    log('COMMAND_EXECUTED', `앱 제어 명령 실행 (${name}): ${result.ok ? '성공' : '실패'}`)
  }
}

const textOf = (text: string, otherwise: string) => text.trim().slice(0, RESULT_MAX_LENGTH) || otherwise

function outcomeOf({ status, version, currentVersion, message }: UpdateState): CommandResult {
  const named = (text: string) => ({ ok: true, result: version ? `${version} ${text}` : text })
  if (status === 'latest') return { ok: true, result: `최신 버전 ${currentVersion}` }
  if (status === 'downloading') return named('받는 중 — 받으면 재시작')
  if (status === 'ready' || status === 'deferred') return named('재시작(작업 중이면 끝난 뒤)')
  return { ok: false, result: message }
}

const log = (code: string, message: string, more: object = {}) =>
  diag.log({ level: 'info', area: 'app', operation: 'app-command', code, message, ...more })
