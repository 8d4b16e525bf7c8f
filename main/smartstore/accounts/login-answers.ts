import type { SessionResponse } from '../../../platform/shell'
import { failContract } from '../../diagnostics/contracts'
import { isGood } from './channels'

/* What the center answers to the question who is logged in. */

/** A 403 that comes as a page is about all who ask, not about this account. */
export const isRefusal = ({ status, headers }: SessionResponse) =>
  status === 401 || (status === 403 && !headers['content-type']?.includes('text/html'))

/** The center sent a page instead of data. A redirect to another host means the same. */
export const isPage = (answer: SessionResponse) =>
  answer.redirectedTo !== undefined ||
  (isGood(answer) && answer.headers['content-type']?.includes('text/html') === true)

export const drifted = (expected: string, status: number, noData = false) =>
  failContract('smartstore', 'login', expected, { status, method: 'GET', noData })
