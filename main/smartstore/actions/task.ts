import type { BeforeSending } from '../../market/order-actions'

/** What a task tells while it runs, so that it isn't lost when the time is up. */
export interface TaskProgress {
  /** The center refuses this line. */
  refuse: (productOrderNo: string, reason: string) => void
  sending: BeforeSending
}

/** The center refuses all lines of a request; the message says why. */
export class RefusedError extends Error {}
