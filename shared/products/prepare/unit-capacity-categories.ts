import { UNIT_CAPACITY_ROWS } from './data/unit-capacity'

interface UnitCapacityInfo {
  /** The amount that the price is shown for: 1, 10 or 100. */
  displayCapacity: number
  displayUnit: string
}

const UNIT_CAPACITY_CATEGORIES = new Map<string, UnitCapacityInfo>()
for (const [, amount, displayUnit = '', ids = ''] of UNIT_CAPACITY_ROWS.matchAll(
  /^(\d{1,3}) (\S+)\n((?:\d{8}[ \n])+)/gm,
)) {
  const info = { displayCapacity: Number(amount), displayUnit }
  for (const id of ids.trim().split(/\s/)) UNIT_CAPACITY_CATEGORIES.set(id, info)
}

/** Undefined for categories in which no price per unit is shown. */
export const getUnitCapacityInfo = (categoryId: string): UnitCapacityInfo | undefined =>
  UNIT_CAPACITY_CATEGORIES.get(categoryId)

export const isUnitCapacityCategory = (categoryId: string): boolean =>
  UNIT_CAPACITY_CATEGORIES.has(categoryId)

export const addUnitCapacityCategory = (categoryId: string, info: UnitCapacityInfo) =>
  void UNIT_CAPACITY_CATEGORIES.set(categoryId, info)
