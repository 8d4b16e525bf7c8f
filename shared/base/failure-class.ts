/**
 * Why something failed: the outside contract changed; the other side's passing fault; our own connection; a login is
 * needed; a refusal on the merits; unclear.
 */
export const FAILURE_CLASSES = ['drift', 'upstream', 'network', 'auth', 'business', 'unknown'] as const

export type FailureClass = (typeof FAILURE_CLASSES)[number]
