import type { Programs } from '../../platform/shell'
import { codeOf, messageOf } from '../base/errors'

/** What an agent tells while it answers. */
export type AgentStreamEvent =
  | { kind: 'session'; sessionId: string }
  | { kind: 'text'; text: string }
  | { kind: 'tool-start'; toolUseId: string; tool: string }
  | { kind: 'tool-end'; toolUseId: string; error: boolean }
  | { kind: 'result'; sessionId?: string; isError: boolean; result?: string }

/** How one agent is asked. */
export interface AgentCall {
  arguments: string[]
  environment: Record<string, string>
  /** Reads a line of its output. */
  parse: (line: string) => AgentStreamEvent[]
}

interface TurnOptions extends AgentCall {
  programs: Pick<Programs, 'start'>
  command: string
  prompt: string
  folder: string
  onEvent: (event: AgentStreamEvent) => void
}

export const STOPPED = '중지했습니다.'

/** Longer error texts of a program are cut: the seller needs the end. */
const LONGEST_REASON = 500

/**
 * Asks an agent one question. `done` resolves to the name of the conversation, so that the next question can continue
 * it, and rejects with a reason for the seller.
 */
export function runAgentTurn({ programs, command, prompt, folder, parse, onEvent, ...call }: TurnOptions) {
  let isCancelled = false
  let sessionId: string | undefined
  let result: { failure?: string; isError: boolean } | undefined
  // Other users of the computer can read what stands on a command line, so the question does not.
  const running = programs.start(command, call.arguments, {
    environment: call.environment,
    folder,
    input: prompt,
    ownFolderFirst: true,
    onLine(line) {
      for (const event of parse(line)) {
        if ('sessionId' in event && event.sessionId) sessionId = event.sessionId
        if (event.kind === 'result') {
          result = {
            isError: event.isError || result?.isError === true,
            failure: (event.isError && event.result) || result?.failure,
          }
        }
        onEvent(event)
      }
    },
  })

  const finish = async () => {
    const { code, signal, failure, errors } = await running.ended
    if (isCancelled) throw new Error(STOPPED)
    if (failure !== undefined) throw notStarted(command, failure)
    const said = errors.trim().slice(-LONGEST_REASON)
    if (result?.isError) throw new Error(result.failure || said || 'AI 응답을 완료하지 못했습니다.')
    if (code !== 0 && result === undefined) {
      throw new Error(said || `AI 실행이 비정상 종료되었습니다 (${code ?? signal ?? 'unknown'}).`)
    }
    return sessionId
  }
  return {
    done: finish(),
    cancel() {
      isCancelled = true
      running.end()
    },
  }
}

const notStarted = (command: string, failure: unknown) =>
  new Error(
    ['ENOENT', 'NO_PROGRAM'].includes(codeOf(failure) ?? '')
      ? `실행 파일을 찾지 못했습니다: ${command}`
      : messageOf(failure),
  )
