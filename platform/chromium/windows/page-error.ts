import type { Protocol } from 'puppeteer-core'

export type PageErrorCode =
  /** It went to another document before the script ended. */
  | 'PAGE_LEFT'
  | 'PAGE_CRASHED'
  | 'PAGE_GONE'
  | 'PAGE_TIMEOUT'
  | 'PAGE_LOAD_FAILED'
  /** The script itself raised the error. */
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

/** What a script threw, with the text that it gave. */
export function scriptError({ exception, text }: Protocol.Runtime.ExceptionDetails): PageError {
  return new PageError('SCRIPT_FAILED', thrownText(exception) ?? text)
}

function thrownText(thrown: Protocol.Runtime.RemoteObject | undefined): string | undefined {
  if (thrown === undefined) return undefined
  if (thrown.type !== 'object') return String(thrown.value ?? thrown.description)
  if (thrown.subtype !== 'error') {
    return thrown.preview?.properties.find(({ name }) => name === 'message')?.value ?? thrown.description
  }
  // "TypeError: the message", then the places it passed.
  const [first = ''] = (thrown.description ?? '').split(/\n {4}at /)
  const name = `${thrown.className}: `
  return first.startsWith(name) ? first.slice(name.length) : first
}

/** Why a request to the page was not answered. */
export function unanswered(error: unknown): Error {
  if (!(error instanceof Error)) return new Error(String(error))
  if (/Target closed|Session closed|Connection closed/.test(error.message)) return pageGone()
  if (/navigated or closed|context was destroyed|Cannot find context|was collected/.test(error.message)) {
    return new PageError('PAGE_LEFT', 'The page left before the script ended.', { cause: error })
  }
  return error
}
