import { HOUR } from '../../../shared/base/time'
import type { World } from '../world'

/** Has something happen at a time of this day, in milliseconds after its start at seven in the morning. */
export type Plan = (at: number, happen: () => unknown) => void

/** People do things until midnight, and a few at night. */
export const anyTime = ({ dice }: World) =>
  dice.roll() < 0.9 ? dice.whole(0, 17 * HOUR) : dice.whole(17 * HOUR, 24 * HOUR - 1)
