import type { FailureClass } from '../../shared/base/failure-class'

/**
 * An error with a code (UPPER_SNAKE) that callers can test. All our error classes extend it:
 *
 *     export class LoginError extends CodedError {
 *       override readonly publicCode = true
 *     }
 */
export class CodedError extends Error {
  /** Set by code that knows why it failed. */
  readonly cls?: FailureClass
  /** True for classes whose codes the page may see. All other codes stay inside this process. */
  readonly publicCode: boolean = false

  constructor(
    readonly code: string,
    message: string,
    options: { cls?: FailureClass; cause?: unknown } = {},
  ) {
    super(message, 'cause' in options ? { cause: options.cause } : undefined)
    this.name = new.target.name
    this.cls = options.cls
  }
}

/** The person asked for a feature that is planned but not built. The page shows a warning instead of an error. */
export class NotImplementedError extends CodedError {
  override readonly publicCode = true
  constructor() {
    super('NOT_IMPLEMENTED', '아직 준비 중인 기능입니다.')
  }
}

/** Returns the code of any error that has one: ours, and those of Node and its network modules. */
export function codeOf(error: unknown): string | undefined {
  return error instanceof Error && 'code' in error && typeof error.code === 'string' ? error.code : undefined
}

/** Returns the message of anything that was caught, or `otherwise` when there is none. */
export function messageOf(error: unknown, otherwise?: string): string {
  if (error instanceof Error) return error.message || (otherwise ?? '')
  return otherwise ?? String(error)
}

/**
 * Returns the code if the page may see it. It checks the fields, not the class, so that errors outside `CodedError`
 * work too.
 */
export function publicCodeOf(error: unknown): string | undefined {
  return error instanceof Error && 'publicCode' in error && error.publicCode === true
    ? codeOf(error)
    : undefined
}

/** For errors that no caller handles, and that must not stop the work around them. */
export function reportStray(error: unknown) {
  console.error(error)
}
