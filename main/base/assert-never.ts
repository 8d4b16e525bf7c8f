/** Ends a `switch` over a union: the type check fails where a new member has no case. */
export function assertNever(value: never): never {
  throw new Error(`Unexpected value: ${JSON.stringify(value)}`)
}
