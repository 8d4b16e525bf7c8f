import type { Protocol } from 'puppeteer-core'

export type PageErrorCode =
  /** The page navigated to another document before the script ended. */
  | 'PAGE_LEFT'
  | 'PAGE_CRASHED'
  | 'PAGE_GONE'
  | 'PAGE_TIMEOUT'
  | 'PAGE_LOAD_FAILED'
  /** The script itself threw the error. */
  | 'SCRIPT_FAILED'

export class PageError extends Error {
  override readonly name = 'PageError'

  constructor(
    readonly code: PageErrorCode,
    message: string,
    options?: ErrorOptions,
  ) {
    super(message, options)
  }
}

export const pageGone = () => new PageError('PAGE_GONE', 'The page has gone.')
export const pageCrashed = () => new PageError('PAGE_CRASHED', 'The page has crashed.')

/** Makes an error of what a script threw, with its message. */
export function scriptError({ exception, text }: Protocol.Runtime.ExceptionDetails): PageError {
  return new PageError('SCRIPT_FAILED', thrownText(exception) ?? text)
}

function thrownText(thrown: Protocol.Runtime.RemoteObject | undefined): string | undefined {
  if (thrown === undefined) return undefined
  if (thrown.type !== 'object') return String(thrown.value ?? thrown.description)
  if (thrown.subtype !== 'error') {
    return thrown.preview?.properties.find(({ name }) => name === 'message')?.value ?? thrown.description
  }
  // The description is "TypeError: the message", followed by the stack.
  const [first = ''] = (thrown.description ?? '').split(/\n {4}at /)
  const name = `${thrown.className}: `
  return first.startsWith(name) ? first.slice(name.length) : first
}

/** Returns the error that explains why a command to the page failed. */
export function unanswered(error: unknown): Error {
  if (!(error instanceof Error)) return new Error(String(error))
  if (/Target closed|Session closed|Connection closed/.test(error.message)) return pageGone()
  if (/navigated or closed|context was destroyed|Cannot find context|was collected/.test(error.message)) {
    return new PageError('PAGE_LEFT', 'The page left before the script ended.', { cause: error })
  }
  return error
}
