export interface Figure {
  name: string
  value: number
  unit: string
  goal?: string
}

/** By name: functions that each measure the figures that need the same preparation. */
export type FigureGroup = Record<string, () => Promise<Figure[]>>
