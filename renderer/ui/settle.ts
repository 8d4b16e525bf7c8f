/**
 * A button that appears or changes its meaning by itself rests for so long: the seller may be about to press what stood
 * there before, or Enter in another field.
 */
export const SETTLE_MS = 700
