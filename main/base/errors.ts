import type { FailureClass } from '../../shared/base/failure-class'

/**
 * An error that callers tell by its code (UPPER_SNAKE). The classes of our errors extend it:
 *
 *     export class LoginError extends CodedError {
 *       override readonly publicCode = true
 *     }
 */
export class CodedError extends Error {
  /** Where its thrower knows. */
  readonly cls?: FailureClass
  /** Set by classes whose codes may be told outside this process; those of all others stay inside. */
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

/** What a person asked for is planned but not built. The page shows it as a warning instead of a failure. */
export class NotImplementedError extends CodedError {
  override readonly publicCode = true
  constructor() {
    super('NOT_IMPLEMENTED', '아직 준비 중인 기능입니다.')
  }
}

/** The code of any error that has one: ours, and those of Node and its network. */
export function codeOf(error: unknown): string | undefined {
  return error instanceof Error && 'code' in error && typeof error.code === 'string' ? error.code : undefined
}

/** The text of anything that was caught. `otherwise` takes the place of one that says nothing. */
export function messageOf(error: unknown, otherwise?: string): string {
  if (error instanceof Error) return error.message || (otherwise ?? '')
  return otherwise ?? String(error)
}

/** The code as far as it may be told outside this process. Looks at the fields, so that any error class can take part. */
export function publicCodeOf(error: unknown): string | undefined {
  return error instanceof Error && 'publicCode' in error && error.publicCode === true
    ? codeOf(error)
    : undefined
}

/** For failures that nobody waits for, and that must not stop the work around them. */
export function reportStray(error: unknown) {
  console.error(error)
}
