import { isRecord } from '../../shared/base/checks'

/* How the supplier's answers are read, whatever was asked. An answer is a JSON value, or text. */

export const answerOf = (text: string): unknown => {
  try {
    return JSON.parse(text)
  } catch {
    return text
  }
}

export const isPage = (answer: unknown): boolean =>
  typeof answer === 'string' && answer.trimStart().startsWith('<')

/** The errors of a GraphQL answer. Undefined when there are none. */
export function errorsIn(answer: unknown): Record<string, unknown>[] | undefined {
  const errors = isRecord(answer) ? answer.errors : undefined
  if (!Array.isArray(errors) || errors.length === 0) return undefined
  return errors.map((error) => (isRecord(error) ? error : {}))
}

const textIn = (value: unknown) => (typeof value === 'string' ? value : '')

export const errorText = ({ message }: Record<string, unknown>): string => textIn(message)

export function errorCode({ extensions, code }: Record<string, unknown>): string {
  return textIn(isRecord(extensions) ? (extensions.code ?? code) : code)
}

/** All codes of an answer, joined by blanks. */
export function codesIn(answer: unknown): string {
  if (!isRecord(answer)) return ''
  return [textIn(answer.code), ...(errorsIn(answer) ?? []).map(errorCode)].filter(Boolean).join(' ')
}

/** What an answer says in words. Empty when it says nothing. */
export function messageIn(answer: unknown): string {
  if (typeof answer === 'string') {
    const title = /<title[^>]*>([^<]*)<\/title>/i.exec(answer)?.[1]?.trim()
    return title || answer.slice(0, 300)
  }
  const errors = errorsIn(answer)?.map(errorText).filter(Boolean).join(' | ')
  return errors || textIn(isRecord(answer) ? answer.message : undefined)
}

/** The named part of the data of a GraphQL answer. */
export const dataIn = (answer: unknown, name: string): unknown =>
  isRecord(answer) && isRecord(answer.data) ? answer.data[name] : undefined

/**
 * What the supplier says when it refuses to show items to an account, without the account's name. Undefined for any
 * other answer.
 */
export function accessDenied(answer: unknown): string | undefined {
  const denied = errorsIn(answer)
    ?.map(errorText)
    .find((message) => /access denied/i.test(message))
  return denied?.replaceAll(/for user\s*<[^>]*>/gi, 'for user <…>').slice(0, 120)
}
