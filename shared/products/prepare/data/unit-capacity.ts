/**
 * SmartStore categories in which a price per unit must be shown: the category, the amount that the price is for, and its
 * unit. The list is not complete: products of other categories get no price per unit.
 */
export const UNIT_CAPACITY_ROWS = `
50002057 1 개
50002485 1 매
50002487 1 m
50001937 10 g
50013240 10 ml
50002480 10 매
50002483 10 m
50006631 100 g
50001933 100 ml
`
