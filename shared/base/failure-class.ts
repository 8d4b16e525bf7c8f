/**
 * Why something failed. `drift`: the service has changed. `upstream`: the service has a passing fault. `network`: our
 * own connection. `auth`: a login is needed. `business`: the request itself was refused.
 */
export const FAILURE_CLASSES = ['drift', 'upstream', 'network', 'auth', 'business', 'unknown'] as const

export type FailureClass = (typeof FAILURE_CLASSES)[number]
