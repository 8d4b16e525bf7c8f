import { HOUR, MINUTE } from '../../../shared/base/time'
import type { DutyJudge } from '../judges/duty'
import type { Finding } from '../judges/finding'
import type { News } from '../news'
import type { Seller } from '../seller'
import type { Wellness } from '../wellness'
import type { World } from '../world'

/** Has something happen at a time of this day, in milliseconds after its start at seven in the morning. */
export type Plan = (at: number, happen: () => unknown) => void

/** Those who live through a day. */
export interface Life {
  world: World
  seller: Seller
  wellness: Wellness
  news: News
  duty: DutyJudge
  /** From 1. The first one is a Monday. */
  day: number
  /** The same person at another computer, which is mostly off. */
  second: Seller
  /** Complains at once. */
  name: (finding: Finding) => void
}

/** By the names that `--rare` takes. */
export type RareEvents = Record<string, (plan: Plan, life: Life) => void>

/** People do things until midnight, and a few at night. */
export const anyTime = ({ dice }: World) =>
  dice.roll() < 0.9 ? dice.whole(0, 17 * HOUR) : dice.whole(17 * HOUR, 24 * HOUR - 1)

/** By day the application works, and people see what it does. */
export const byDay = ({ dice }: World) => dice.whole(2, 14) * HOUR + dice.whole(0, 59) * MINUTE
