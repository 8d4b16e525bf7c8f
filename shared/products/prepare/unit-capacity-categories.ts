import { UNIT_CAPACITY_ROWS } from './data/unit-capacity'

export interface UnitCapacityInfo {
  /** The amount that the price is shown for: 1, 10 or 100. */
  displayCapacity: number
  displayUnit: string
}

const UNIT_CAPACITY_CATEGORIES = new Map<string, UnitCapacityInfo>(
  UNIT_CAPACITY_ROWS.trim()
    .split('\n')
    .map((row) => {
      const [id = '', displayCapacity, displayUnit = ''] = row.split(' ')
      return [id, { displayCapacity: Number(displayCapacity), displayUnit }]
    }),
)

/** Undefined for categories in which no price per unit is shown. */
export const getUnitCapacityInfo = (categoryId: string): UnitCapacityInfo | undefined =>
  UNIT_CAPACITY_CATEGORIES.get(categoryId)

export const isUnitCapacityCategory = (categoryId: string): boolean =>
  UNIT_CAPACITY_CATEGORIES.has(categoryId)

export const addUnitCapacityCategory = (categoryId: string, info: UnitCapacityInfo) =>
  void UNIT_CAPACITY_CATEGORIES.set(categoryId, info)
